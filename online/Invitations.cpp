#include "online/Invitations.h"

#include "core/Dir.h"

#include <string>

Invitations& TheInvitations = *new Invitations;

const Messages<Invitations> Invitations::kMessages;
const Properties<Invitations> Invitations::kProperties;

void Invitations::Init() { SetName("invitations", ObjectDir::sMainDir); }
void Invitations::Poll() {}

void Invitations::EnumerateFriends(std::vector<Friend>&, Yrn::Object* requester, FriendType) {
    if (requester) requester->Handle(Message("invitations_op_complete", 0), false);
}
void Invitations::CancelEnumeration(Yrn::Object*) {}

String Invitations::MakeDashed(const char* digits) {
    std::string code(digits);
    for (size_t place : {4, 9})
        if (place < code.size()) code.insert(place, 1, '-');
    return String(code.c_str());
}
