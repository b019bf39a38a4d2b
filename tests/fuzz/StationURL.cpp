// URLs that other stations write.
#include "middleware/transport/StationContactInfo.h"
#include "tests/fuzz/driver/Driver.h"

using namespace Nimbrel;

std::vector<std::string> FuzzSeeds() {
    return {"prudp:/address=10.0.0.2;port=9103;stream=1;sid=1;type=3;PID=5;CID=7;SQCID=9",
            "prudps:/address=localhost;port=65536;a=b;#c=d;e=f", "udp:/#"};
}

void FuzzRead(const std::string& input) {
    StationURL url = StationURL::FromStation(input);
    const bool isValid = url.IsValid();
    url.GetStreamID();
    url.GetConnectionID();
    const StationURL again(url.GetURL());
    if (isValid && (!again.IsValid() || url.GetInetAddress() != again.GetInetAddress())) abort();

    const StationURL urls[] = {url, "prudp:/address=10.0.0.2;type=2"};
    StationContactInfo station(urls);
    StationContactInfo(std::span(urls).last(1)).SortAndFilterTarget(station);
}
