import i18next from 'i18next';
import { joined } from '#shared/documents/people.ts';
import { normalizeAddress, splitAddresses } from '#shared/mail/addresses.ts';
import { fetchFile, Refusal } from '../../data/bridge.ts';
import { notifyError, notifySuccess, notifyWarning } from '../../data/notifications.ts';
import { fileUrl, makeRequest, upload } from '../../data/operations.ts';
import { ExplainedError, errorText } from '../../data/refusals.ts';
import { within } from '../../data/within.ts';
import { attachmentUrl, type MessagePlace } from '../bytes.ts';
import type { Aside, MailSession } from '../mailbox/session.ts';
import { type MailSource, readSourceKey } from '../scope.ts';
import { type Compose, type ComposeAttachment, filesIn } from './compose.ts';
import { markInvoicesSent } from './mark-sent.tsx';

/**
 * Sends the session's message and closes it. Another one may be opened meanwhile. After a failure it stays as it was
 * typed.
 */
export async function sendComposedMessage(
  session: MailSession,
  sources: readonly MailSource[],
): Promise<void> {
  const id = session.state.compose!.id;
  session.set({ isBusy: true, sendFailure: null });
  try {
    // A draft of it may still be on its way, and would stay behind.
    await storing.get(id);
    const { compose: open, aside } = session.state;
    const compose = open?.id === id ? open : aside.find((each) => each.compose.id === id)?.compose;
    const source = sources.find(({ key }) => key === compose?.sourceKey);
    if (!compose || !source) throw new Refusal('no_mailbox');
    await send(compose, source);
    if (session.state.compose?.id === id) session.set({ compose: null, isBusy: false });
    else session.set({ aside: session.state.aside.filter((each) => each.compose.id !== id) });
    discardForeignDraft(compose, source.doctor);
  } catch (error) {
    if (session.state.compose?.id === id) return session.set({ isBusy: false, sendFailure: error });
    const { aside } = session.state;
    session.set({
      aside: aside.map((each) => (each.compose.id === id ? { ...each, hasFailed: true } : each)),
    });
    notifyError(error);
  }
}

async function send(compose: Compose, { key, doctor }: MailSource): Promise<void> {
  const { request, files } = await buildSendRequest(compose, readSourceKey(key));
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
  // Whoever hasn't got the mail may be the patient.
  if (compose.marksSent && !rejected.length) markInvoicesSent(compose).catch(notifyError);
  // The mail has left. A colleague's record that can't be told must not make it look unsent.
  for (const item of compose.attachments)
    if (item.kind === 'document' && item.doctor !== doctor)
      makeRequest('mail-record-sent', { marks: [item.mark], recipients: to }, item.doctor).catch(() => {});
}

/** Frees the page for another message, and stores the present one as a draft meanwhile. */
export function putAside(session: MailSession, compose: Compose): void {
  session.set({ compose: null });
  storeCopy(session, compose);
}

function storeCopy(session: MailSession, compose: Compose): void {
  const others = session.state.aside.filter((each) => each.compose.id !== compose.id);
  session.set({ aside: [...others, { compose }] });
  storeAside(session, compose.id);
}

const PATIENCE_MS = 5_000;

/**
 * What its author leaves unfinished becomes a draft, and stays open for him. What a silent mailbox hasn't taken in time
 * waits in the window.
 */
export async function storeBeforeSignOut(session: MailSession): Promise<void> {
  const { compose, isBusy } = session.state;
  if (compose?.isChanged && !isBusy) {
    // A reload keeps no file of this computer.
    const staysOpen = !filesIn(compose).length && !session.isAnybodys;
    if (staysOpen) storeCopy(session, compose);
    else putAside(session, compose);
  }
  await within(PATIENCE_MS, session.settled());
  // Left open, one that is still being sent would look unsent to its author.
  if (session.state.isBusy) leaveCompose(session);
  const { compose: open } = session.state;
  // The mailbox hasn't said where the draft is, so that sending this one would leave it behind.
  if (open && open.id === compose?.id && compose.isChanged && !open.isChanged && !open.draft)
    session.set({ compose: null });
}

/** Closes a draft that its author has sent, or gone on with, at another computer: here it would look unsent. */
export async function closeIfGone(session: MailSession): Promise<void> {
  const { compose } = session.state;
  if (!compose?.draft || compose.isChanged) return;
  const { doctor, ref } = compose.draft;
  const place = { accountId: ref.accountId, folder: ref.folder, ids: [ref.id] };
  const { flags } = await makeRequest('mail-list-flags', place, doctor);
  const { compose: open, isBusy } = session.state;
  const isThere = flags[ref.id]?.deleted === false;
  if (!isThere && open === compose && !isBusy) session.set({ compose: null });
}

/** Makes room for another message. What was typed becomes a draft, and what is being sent leaves behind the page. */
export function leaveCompose(session: MailSession): void {
  const { compose, isBusy, aside } = session.state;
  if (compose && isBusy)
    session.set({ compose: null, isBusy: false, aside: [...aside, { compose, isSending: true }] });
  else if (compose?.isChanged) putAside(session, compose);
  else if (compose) session.set({ compose: null });
}

/** Goes on with a message that was put aside, stored or not. */
export function takeUp(session: MailSession, { compose, isSending, hasFailed }: Aside): void {
  leaveCompose(session);
  const aside = session.state.aside.filter((other) => other.compose.id !== compose.id);
  const isBusy = Boolean(isSending && !hasFailed);
  session.set({ compose, isBusy, sendFailure: null, aside, selected: [], opened: null });
}

/** The drafts on their way, by the message's id. */
const storing = new Map<string, Promise<void>>();

/** Stores a message that was put aside, once an earlier version of it has arrived. */
export function storeAside(session: MailSession, id: string): void {
  const stored = (storing.get(id) ?? Promise.resolve())
    .then(() => storeDraft(session, id))
    .finally(() => storing.get(id) === stored && storing.delete(id));
  storing.set(id, stored);
}

async function storeDraft(session: MailSession, id: string): Promise<void> {
  const compose = session.state.aside.find((each) => each.compose.id === id)?.compose;
  if (!compose) return;
  // One that is being sent isn't stored by this.
  const isSame = (other: Aside) => !other.isSending && other.compose.sendId === compose.sendId;
  const source = readSourceKey(compose.sourceKey);
  try {
    const { request, files } = await buildSendRequest(compose, source);
    const { ref } = await upload('mail-draft-save', request, files, {
      doctor: source.doctor,
      key: compose.sendId,
    });
    // Some servers don't say where they have stored it.
    const draft = ref ? { doctor: source.doctor, ref } : undefined;
    const moved = draft && (await attachmentsIn(compose, draft).catch(() => null));
    const { compose: open, aside } = session.state;
    const isDone = aside.some(isSame);
    // Whoever has gone on with it meanwhile replaces this draft, not the one before.
    const newer = <Version extends Compose | null>(version: Version): Version =>
      version?.id === id
        ? {
            ...version,
            draft,
            attachments: version.attachments.map((item) => moved?.get(placeIn(item)) ?? item),
            isChanged: version.sendId !== compose.sendId,
          }
        : version;
    session.set({
      compose: newer(open),
      aside: aside.filter((each) => !isSame(each)).map((each) => ({ ...each, compose: newer(each.compose) })),
    });
    discardForeignDraft(compose, source.doctor);
    if (isDone) notifySuccess(i18next.t('mail.draftSaved', 'Le brouillon est enregistré.'));
  } catch (error) {
    const { compose: open, aside } = session.state;
    if (!aside.some(isSame)) return;
    // One that is still open hasn't lost anything.
    if (open?.id === id) return session.set({ aside: aside.filter((each) => !isSame(each)) });
    session.set({ aside: aside.map((each) => (isSame(each) ? { ...each, hasFailed: true } : each)) });
    notifyError(
      new ExplainedError(
        `${i18next.t('mail.draftNotSaved', 'Le brouillon n’est pas enregistré.')} ${errorText(error)}`,
      ),
    );
  }
}

const placeIn = (item: ComposeAttachment) =>
  item.kind === 'carried' ? JSON.stringify([item.message, item.partId]) : '';

/** Where a stored draft has the attachments that it took over: the draft before, which had them too, is gone. */
async function attachmentsIn({ attachments }: Compose, draft: MessagePlace) {
  const moved = new Map<string, ComposeAttachment>();
  const carried = attachments.filter((item) => item.kind === 'carried');
  if (!carried.length) return moved;
  const { message } = await makeRequest('mail-message', { ref: draft.ref }, draft.doctor);
  const stored = [...message.attachments];
  for (const item of carried) {
    const at = stored.findIndex(({ name }) => name === item.name);
    const [found] = at < 0 ? [] : stored.splice(at, 1);
    if (found) moved.set(placeIn(item), { ...item, message: draft, partId: found.partId });
  }
  return moved;
}

function discardForeignDraft({ draft }: Compose, doctor: string): void {
  if (draft && draft.doctor !== doctor)
    makeRequest('mail-draft-discard', { ref: draft.ref }, draft.doctor).catch(notifyError);
}

/** What belongs to another doctor than the mailbox's travels as a file. If one can't be fetched, nothing is sent. */
async function buildSendRequest(
  compose: Compose,
  { doctor, accountId }: { doctor: string; accountId: number },
) {
  const { to, cc, bcc, subject, text, attachments } = compose;
  const ownRef = (message?: MessagePlace) => (message?.doctor === doctor ? message.ref : null);
  const isOwn = (item: ComposeAttachment) =>
    item.kind !== 'file' && (item.kind === 'carried' ? item.message : item).doctor === doctor;
  const own = attachments.filter(isOwn);
  const others = attachments.filter((item) => !isOwn(item));
  const files = await Promise.all(others.map(bytesOf));
  const request = {
    accountId,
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
