#include "Inbox.h"

#include <algorithm>

namespace board {

void Inbox::add(std::size_t network, Bytes image)
{
    const Bytes kept = image.first(std::min(image.size(), IMAGE_BYTES));
    Message& message = m_messages[m_next];
    message.network = network;
    message.image.assign(kept.begin(), kept.end());
    message.taken = false;
    m_next = (m_next + 1) % MESSAGES;
}

const Inbox::Message* Inbox::take(std::uint32_t msgId)
{
    for (std::size_t i = 0; i < MESSAGES; ++i) {
        Message& message = m_messages[(m_next + i) % MESSAGES];
        if (!message.taken && (msgId == 0 || load32(message.image.data()) == msgId)) {
            message.taken = true;
            return &message;
        }
    }
    return nullptr;
}

void Inbox::clear()
{
    for (Message& message : m_messages) {
        message.taken = true;
    }
}

} // namespace board
