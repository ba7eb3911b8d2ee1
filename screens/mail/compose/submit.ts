import i18next from 'i18next';
import { joined } from '#shared/documents/people.ts';
import { normalizeAddress, splitAddresses } from '#shared/mail/addresses.ts';
import { fetchFile, Refusal } from '../../data/bridge.ts';
import { notifyError, notifySuccess, notifyWarning } from '../../data/notifications.ts';
import { fileUrl, makeRequest, upload } from '../../data/operations.ts';
import { ExplainedError, errorText } from '../../data/refusals.ts';
import { attachmentUrl, type MessagePlace } from '../bytes.ts';
import type { MailSession } from '../mailbox/session.ts';
import type { MailSource } from '../scope.ts';
import type { Compose, ComposeAttachment } from './compose.ts';

/** Sends the session's message and closes it. After a failure it stays as it was typed. */
export const sendComposedMessage = (session: MailSession, sources: readonly MailSource[]): Promise<void> =>
  submit(session, sources, async ({ request, files }, doctor, compose) => {
    const { rejected, rejectedReason } = await upload(
      'mail-send',
      { ...request, sendId: compose.sendId },
      files,
      { doctor },
    );
    const refused = new Set(rejected.map(normalizeAddress));
    const to = splitAddresses([compose.to, compose.cc, compose.bcc].join())
      .filter((address) => !refused.has(normalizeAddress(address)))
      .join(', ');
    notifySuccess(i18next.t('mail.sentTo', 'Envoyé à {{to}}.', { to }));
    if (rejected.length)
      notifyWarning(
        i18next.t('mail.notDelivered', 'Non remis à : {{to}}', {
          to: joined(' — ', rejected.join(', '), rejectedReason),
        }),
      );
    // The mail has left. A colleague's record that can't be told must not make it look unsent.
    for (const item of compose.attachments)
      if (item.kind === 'document' && item.doctor !== doctor)
        makeRequest('mail-record-sent', { marks: [item.mark], recipients: to }, item.doctor).catch(() => {});
  });

/** Stores the session's message as a draft and closes it. Returns false, with a notice, if it stays open. */
export const saveComposedDraft = (session: MailSession, sources: readonly MailSource[]): Promise<boolean> =>
  submit(session, sources, ({ request, files }, doctor, compose) =>
    upload('mail-draft-save', request, files, { doctor, key: compose.sendId }),
  ).then(
    () => {
      notifySuccess(i18next.t('mail.draftSaved', 'Le brouillon est enregistré.'));
      return true;
    },
    (error) => {
      notifyError(
        new ExplainedError(
          `${i18next.t('mail.draftNotSaved', 'Le brouillon n’est pas enregistré.')} ${errorText(error)}`,
        ),
      );
      return false;
    },
  );

/** Makes room for another message. What was typed becomes a draft; if that fails, it stays and this returns false. */
export async function leaveCompose(session: MailSession, sources: readonly MailSource[]): Promise<boolean> {
  const { compose, isBusy } = session.state;
  if (isBusy) return false;
  if (compose?.isChanged) return saveComposedDraft(session, sources);
  if (compose) session.set({ compose: null });
  return true;
}

type Prepared = Awaited<ReturnType<typeof buildSendRequest>>;

async function submit(
  session: MailSession,
  sources: readonly MailSource[],
  send: (prepared: Prepared, doctor: string, compose: Compose) => Promise<unknown>,
): Promise<void> {
  const { compose } = session.state;
  const source = sources.find(({ key }) => key === compose?.sourceKey);
  if (!compose || !source) throw new Refusal('no_mailbox');
  session.set({ isBusy: true });
  try {
    await send(await buildSendRequest(compose, source), source.doctor, compose);
    session.set({ compose: null });
  } finally {
    session.set({ isBusy: false });
  }
  const { draft } = compose;
  if (draft && draft.doctor !== source.doctor)
    makeRequest('mail-draft-discard', { ref: draft.ref }, draft.doctor).catch(notifyError);
}

/** What belongs to another doctor than the mailbox's travels as a file. If one can't be fetched, nothing is sent. */
async function buildSendRequest(compose: Compose, { doctor, account }: MailSource) {
  const { to, cc, bcc, subject, text, attachments } = compose;
  const ownRef = (message?: MessagePlace) => (message?.doctor === doctor ? message.ref : null);
  const isOwn = (item: ComposeAttachment) =>
    item.kind !== 'file' && (item.kind === 'carried' ? item.message : item).doctor === doctor;
  const own = attachments.filter(isOwn);
  const others = attachments.filter((item) => !isOwn(item));
  const files = await Promise.all(others.map(bytesOf));
  const request = {
    accountId: account.id,
    ...{ to, cc, bcc, subject, text },
    replyTo: ownRef(compose.replyTo),
    draft: ownRef(compose.draft),
    carried: own.flatMap((item) =>
      item.kind === 'carried' ? { ref: item.message.ref, partId: item.partId } : [],
    ),
    recordDocuments: own.flatMap((item) => (item.kind === 'document' ? item.mark : [])),
    files: others.map(({ name }, index) => ({ name, size: files[index]!.size })),
  };
  return { request, files };
}

async function bytesOf(item: ComposeAttachment): Promise<Blob> {
  if (item.kind === 'carried') return fetchFile(attachmentUrl(item.message, item.partId));
  if (item.kind === 'document')
    return fetchFile(fileUrl('mail-record-document-file', item.mark, item.doctor));
  // The file may have changed on the disk, and a reload of the window keeps only its name.
  const bytes = item.file instanceof Blob ? await item.file.arrayBuffer().catch(() => null) : null;
  if (bytes) return new Blob([bytes]);
  throw new ExplainedError(
    i18next.t('mail.fileLost', '{{name}} n’est plus lisible. Retirez-le et joignez-le à nouveau.', {
      name: item.name,
    }),
  );
}
