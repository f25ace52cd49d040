// One message to a list of any length.
#include <algorithm>
#include <vector>

#include "mail/manager/ClsRadiZivCall.h"
#include "mime/entity/MessageText.h"

using namespace mimetext;

static constexpr int kBatchSize = 100;

static int64_t progressTotal(int64_t mimeSize, int numBatches, int numRecipients) {
    return (mimeSize + SmtpSend::kUnitsPerMessage) * numBatches + int64_t{SmtpSend::kUnitsPerRecipient} * numRecipients;
}

// `prepare` fills the record for a batch. One without a valid recipient is passed over, and on request one that the
// server has refused. False when the last has failed, or any for another reason than its recipients.
template <typename Prepare>
bool ClsRadiZiv::sendBatches(SmtpSend& send, int numBatches, bool goesOnAfterRefusal, SocketParams& params,
                             Prepare prepare) {
    constexpr int kMostToLogInFull = 10;
    const bool allOrNone = std::exchange(m_smtp.m_allOrNone, false);
    const char* refusal = nullptr;
    bool ok = true;
    for (int i = 0; i < numBatches; i++) {
        send.recipients.removeAllObjects();
        if (!(ok = prepare(i))) break;
        m_log.pushNullLogging(numBatches > kMostToLogInFull && i > 0 && i < numBatches - 1);
        ok = sendMimeInner(send, params);
        m_log.popNullLogging();
        if (ok) continue;
        // In no context of its own, which would hide the cause.
        m_log.LogDataLong("failedBatch", i);
        m_log.LogData("reason", m_smtp.m_failReason);
        m_log.LogDataSb("lastResponse", m_smtp.m_lastSmtpStatusMsg);
        if (m_smtp.failedFor("NoValidRecipients")) continue;
        m_log.LogError("Failed to send to email address in distribution list.");
        if (params.hasAnyError()) params.logSocketResults("sendToDistList", m_log);
        if (!goesOnAfterRefusal || !(m_smtp.failedFor("FromFailure") || m_smtp.failedFor("DataFailure"))) break;
        refusal = m_smtp.m_failReason;
    }
    m_smtp.m_allOrNone = allOrNone;
    send.warnOfBadAddresses(m_log);
    updateGoodBadAddrs(send);
    return refusal ? m_smtp.fail(refusal) : ok;
}

// Each message is prepared anew: it gets its own Message-ID, and is encrypted for its own recipients.
bool ClsRadiZiv::sendToDL(const ClsStringArray& list, ClsEmail& email, SocketParams& params) {
    LogContextExitor context(m_log, "sendToDL");
    CritSecExitor lock(&email);
    std::vector<const char*> addresses;
    for (int i = 0; i < list.get_Count(); i++)
        if (!trimmed(list.getStringUtf8(i)).empty()) addresses.push_back(list.getStringUtf8(i));
    const int count = static_cast<int>(addresses.size()), step = m_sendIndividual ? 1 : kBatchSize,
              numBatches = (count + step - 1) / step;
    if (count == 0) m_log.LogError("The distribution list is empty");
    Email2& tree = *email.get_email2_careful();
    SmtpSend send;
    email.getSmtpReversePath(send.reversePath, m_log);
    return sendBatches(send, numBatches, false, params, [&](int batch) {
        for (auto kind : {Email2::kTo, Email2::kCc, Email2::kBcc}) tree.clearRecipients(kind);
        for (int i = batch * step; i < std::min(count, (batch + 1) * step); i++)
            tree.addMultipleRecip(m_sendIndividual ? Email2::kTo : Email2::kBcc, addresses[i]);
        if (!email.getAllRecipientAddressesA(send.recipients)) return false;
        if (send.recipients.getSize() == 0) return true;
        m_log.pushNullLogging(batch > 0);
        send.mimeData.clear();
        const bool rendered = renderToBytes(email, send.mimeData);
        m_log.popNullLogging();
        if (batch == 0) resetProgress(params, progressTotal(send.mimeData.getSize(), numBatches, count), m_log);
        if (!rendered) send.recipients.logStrings(m_log, "recipient");
        return rendered || m_smtp.fail("RenderFailed", "Failed to render email object to MIME", m_log);
    });
}

bool ClsRadiZiv::sendToFileDistList(const StringBuffer& path, ClsEmail& email, SocketParams& params) {
    clearGoodBadAddrs();
    const ClsRef<ClsStringArray> list(ClsStringArray::createNewCls());
    if (!list || !list->loadFromFileUtf8(path.getString(), m_log)) return false;
    CritSecExitor lock(&email);
    email.removeHeaderField(Email2::kFileDistListField);
    const bool ok = sendToDL(*list, email, params);
    email.get_email2_careful()->setHeaderField(Email2::kFileDistListField, path.getString());
    return ok;
}

bool ClsRadiZiv::SendToDistributionList(ClsEmail& email, ClsStringArray& recipients, ProgressEvent* event) {
    return smtpCall("SendToDistributionList", event, [&](SocketParams& params) {
        clearGoodBadAddrs();
        if (!email.get_email2_careful()) return m_smtp.fail("InternalFailure");
        return recipients.get_Count() ? sendToDL(recipients, email, params)
                                      : failWith(m_log, "Distribution list is empty.");
    });
}

bool ClsRadiZiv::SendMimeToList(const XString& from, const XString& path, const XString& mime, ProgressEvent* event) {
    return smtpCall("SendMimeToList", event, [&](SocketParams& params) {
        clearGoodBadAddrs();
        const ClsRef<ClsStringArray> list(ClsStringArray::createNewCls());
        if (!list) return false;
        list->put_Unique(true);
        list->put_Trim(true);
        if (!list->loadFromFileUtf8(path.getUtf8(), m_log)) return false;
        list->removeUtf8("");
        const int count = list->get_Count(), numBatches = (count + kBatchSize - 1) / kBatchSize;
        if (count == 0) m_log.LogError("The distribution list is empty.");

        SmtpSend send;
        send.reversePath = from.getUtf8Sb();
        if (!textToMessage(mime.getUtf8(), mime.getSizeUtf8(), send.mimeData)) return false;
        resetProgress(params, progressTotal(send.mimeData.getSize(), numBatches, count), m_log);
        return sendBatches(send, numBatches, true, params, [&](int batch) {
            for (int i = batch * kBatchSize; i < std::min(count, (batch + 1) * kBatchSize); i++) {
                if (!send.recipients.appendString(list->getStringUtf8(i))) return false;
            }
            return true;
        });
    });
}
