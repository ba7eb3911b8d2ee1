/*
 * Declares the program's mail calls: for each, the input it accepts, the permission it needs and
 * the function that answers it. These functions stay thin: they check what the input's shape can't
 * express, take the mailbox from `mailboxOf` or hand over to the reading, sending and patient
 * modules, and shape the answer. The operations in `mailOperations` serve one doctor. Those in
 * `practiceMailOperations` hold no mail logic of their own and run the former at one or several
 * doctors through `call.ask` and `call.ofPractice`.
 */
import { z } from 'zod';
import { ALL_FOLDERS, gmailCategories, type MailAccount } from '#shared/mail/mail.ts';
import { file } from '../core/calls/bytes.ts';
import { doctorCode, flag, listOf, oneOf, record, rowId, shortText } from '../core/calls/fields.ts';
import { requirePermission } from '../core/calls/permission.ts';
import { type Call, type Operation, operation } from '../core/operation.ts';
import { listPatientDocuments } from '../record/record.ts';
import { canSend, isGmail, usableAccounts } from './accounts/store.ts';
import { accountId, messageRef, recordMark, serverId } from './fields.ts';
import { fail } from './mail-error.ts';
import { mailboxOf } from './mailboxes/open-mailboxes.ts';
import { addressesOfQuery, matchAddresses, searchPatients, suggestRecipients } from './patients/addresses.ts';
import { buildPatientDocumentFile, mayAttach, requireRecordRight } from './patients/record-documents.ts';
import { saveAttachmentToRecord } from './patients/save-to-record.ts';
import { warmUpDisplay } from './reading/display.ts';
import {
  deleteMailMessages,
  forEachFolder,
  moveMailMessages,
  readMailAttachment,
  readMailMessage,
  unreadOf,
} from './reading/messages.ts';
import { discardDraft, saveDraft, sendMailOnce, sendRequest } from './sending/compose.ts';
import { markRecordDocumentsSent } from './sending/record-marks.ts';

/**
 * What a mail operation declares for itself. `needs` is left out because `mailOperation` sets it,
 * while a declaration may replace the default `seconds`, being spread after it.
 */
type Declaration<Shape extends z.ZodRawShape, Answer> = Omit<
  Parameters<typeof operation<Answer, Shape>>[1],
  'needs'
>;

/** A mail server may take its time. */
const mailOperation = <Answer, Shape extends z.ZodRawShape>(
  name: string,
  declaration: Declaration<Shape, Answer>,
): Operation<Shape, Answer> =>
  operation(`POST mail/${name}`, { needs: 'email.access', seconds: 130, ...declaration });

/** The doctor's scope leaves out the practice's shared mailboxes. */
const scope = oneOf('doctor', 'practice').default('doctor');
const someMessages = { accountId, folder: serverId, ids: listOf(serverId, 1000) };
const refs = listOf(messageRef, 1000);
const addresses = listOf(shortText, 1000);
/**
 * A source on the screen may be cut at 512 KiB, and the answer says so. A source saved as a file
 * has 90 MiB, beyond which it is refused.
 */
const SOURCE_SHOWN = 512 * 1024;
const SOURCE_SAVED = 90 * 1024 * 1024;

/** Mails have a limit of their own, whose refusal says more. */
const withFiles = { largeInput: true, upload: { maxBytes: 100 * 1024 * 1024, isOptional: true } } as const;

/**
 * The practice operations further down refer to some of these by key, so a change to an input or
 * an answer here reaches them too.
 */
export const mailOperations = {
  'mail-accounts': mailOperation('accounts', {
    reads: 'mail-accounts',
    input: { scope },
    run(input, call) {
      const all = usableAccounts(call);
      // Of two own accounts and a shared one, the scope `doctor` returns the two and names the
      // third's address as hidden. The scope `practice` returns all three and hides none.
      const hidden = all.filter(({ is_practice }) => is_practice && input.scope === 'doctor');
      const accounts = all
        .filter((account) => !hidden.includes(account))
        .map(
          (account): MailAccount => ({
            id: account.id,
            email: account.email,
            provider: account.provider,
            displayName: account.display_name,
            signature: account.signature,
            isPractice: Boolean(account.is_practice),
            canSend: canSend(account),
          }),
        );
      return { accounts, hiddenPracticeEmails: hidden.map(({ email }) => email) };
    },
  }),
  'mail-unread': mailOperation('unread', {
    reads: ['mail', 'mail-accounts'],
    input: { scope },
    async run(input, call) {
      const accounts = usableAccounts(call).filter((one) => !one.is_practice || input.scope === 'practice');
      // The accounts are asked side by side, so the slowest sets the time. If one of these calls
      // rejects, the whole answer does.
      return { accounts: await Promise.all(accounts.map(({ id }) => unreadOf(call, id))) };
    },
  }),
  'mail-folders': mailOperation('folders', {
    reads: ['mail', 'mail-accounts'],
    input: { accountId },
    run: async ({ accountId }, call) => ({ folders: await (await open(call, accountId)).folders() }),
  }),
  'mail-messages': mailOperation('messages', {
    reads: ['mail', 'mail-accounts'],
    input: {
      accountId,
      folder: serverId,
      gmailCategory: z.enum(gmailCategories).nullish(),
      cursor: z.string().nullish(),
      query: z.string().default(''),
      unread: flag.default(false),
      flagged: flag.default(false),
      previews: flag.default(true),
    },
    async run({ accountId, ...request }, call) {
      const { mailbox, account } = await mailboxOf(call, accountId);
      // Trimming comes first, so that a query of mere spaces counts as empty in the next check.
      const query = request.query.trim().slice(0, 200);
      // All folders together can be searched, but not listed without a query.
      if (request.folder === ALL_FOLDERS && !query) fail('invalid');
      // A category goes only with the inbox of a Gmail account. The folder's letter case doesn't
      // matter: `INBOX` and `Inbox` pass, `Sent` doesn't.
      if (request.gmailCategory && !(isGmail(account) && /^inbox$/i.test(request.folder))) fail('invalid');
      // The trimmed query must stand after the spread to replace the raw one. The patients are
      // looked up here, in the doctor's database, and the mailbox gets just their addresses.
      const page = await mailbox.page({ ...request, query, contacts: addressesOfQuery(call.db, query) });
      // This isn't awaited, and it comes after the page so that a failed listing doesn't start it.
      warmUpDisplay();
      return page;
    },
  }),
  'mail-previews': mailOperation('previews', {
    input: someMessages,
    run: async ({ accountId, folder, ids }, call) => ({
      previews: await (await open(call, accountId)).previews(folder, ids),
    }),
  }),
  /** A message that is gone has no entry. */
  'mail-list-flags': mailOperation('list-flags', {
    reads: 'mail',
    input: someMessages,
    run: async ({ accountId, folder, ids }, call) => ({
      flags: await (await open(call, accountId)).flags(folder, ids),
    }),
  }),

  'mail-message': mailOperation('message', {
    input: { ref: messageRef, markSeen: flag.default(true) },
    run: async ({ ref, markSeen }, call) => ({ message: await readMailMessage(call, ref, markSeen) }),
  }),
  'mail-source': mailOperation('source', {
    input: { ref: messageRef },
    async run({ ref }, call) {
      const { bytes, truncated } = await (await open(call, ref.accountId)).source(ref, SOURCE_SHOWN);
      // The bytes are read as UTF-8, so text in another charset, or a character split by the cut,
      // shows replacement signs. The saved file keeps the bytes as they are.
      return { source: { text: bytes.toString(), truncated } };
    },
  }),
  'mail-source-file': mailOperation('source-file', {
    input: { ref: messageRef },
    async run({ ref }, call) {
      const { bytes, truncated } = await (await open(call, ref.accountId)).source(ref, SOURCE_SAVED);
      // A shortened file would look complete once saved, so it is refused instead of marked.
      return truncated ? fail('too_large') : file(bytes, { type: 'application/octet-stream' });
    },
  }),
  /** The media type is that of the content, not the one that the sender claims. */
  'mail-attachment': mailOperation('attachment', {
    input: { ref: messageRef, partId: serverId },
    async run({ ref, partId }, call) {
      const { content, filename, verdict } = await readMailAttachment(call, ref, partId);
      return file(content, { type: verdict.mime, name: filename });
    },
  }),

  'mail-flags': mailOperation('flags', {
    input: { refs, seen: flag.optional(), flagged: flag.optional() },
    // What remains after `refs` is the flag change. With `seen` alone in the input, `flagged` has
    // no value in it, so one flag can be set without naming the other.
    run: ({ refs, ...flags }, call) =>
      forEachFolder(call, refs, (mailbox, folder, ids) => mailbox.setFlags(folder, ids, flags)),
  }),
  'mail-move': mailOperation('move', {
    input: { refs, toRole: shortText.nullish(), toFolder: serverId.nullish() },
    run: ({ refs, ...target }, call) => moveMailMessages(call, refs, target),
  }),
  'mail-delete': mailOperation('delete', {
    input: { refs },
    run: ({ refs }, call) => deleteMailMessages(call, refs),
  }),

  /** The same `sendId` with the same content is sent once. */
  'mail-send': mailOperation('send', {
    ...withFiles,
    input: { ...sendRequest, sendId: shortText.optional() },
    // `sendId` is split off, so that `request` holds nothing but the mail's content.
    run({ sendId, ...request }, call) {
      // The right to the attached record documents is checked before sending starts.
      // `email.access` alone doesn't cover them.
      requireRecordRight(call, request.recordDocuments);
      return sendMailOnce(call, request, sendId);
    },
  }),
  'mail-draft-save': mailOperation('draft-save', {
    once: true,
    ...withFiles,
    input: sendRequest,
    run(request, call) {
      // This stands outside `onceOutside`, so the right is checked before the draft's work begins.
      requireRecordRight(call, request.recordDocuments);
      return call.onceOutside(async () => ({ ref: await saveDraft(call, request) }));
    },
  }),
  'mail-draft-discard': mailOperation('draft-discard', {
    input: { ref: messageRef },
    run: ({ ref }, call) => discardDraft(call, ref),
  }),

  /** The answer's keys are the addresses in lower case. */
  'mail-match': mailOperation('match', {
    reads: 'patients',
    input: { addresses },
    run: ({ addresses }, { db }) => ({ matches: matchAddresses(db, addresses) }),
  }),
  'mail-recipients': mailOperation('recipients', {
    input: { query: shortText },
    run: ({ query }, { db }) => ({ suggestions: suggestRecipients(db, query) }),
  }),
  'mail-patients-search': mailOperation('patients-search', {
    input: { query: shortText },
    run: ({ query }, { db }) => ({ patients: searchPatients(db, query) }),
  }),
  'mail-record-documents': mailOperation('record-documents', {
    input: { patientId: rowId },
    run({ patientId }, call) {
      const types = listPatientDocuments(call, patientId);
      // Kinds that the user may not attach are left out without an error. The list is no
      // permission, though: `mail-record-document-file` and `mail-send` check again, since a call
      // can name a document that was never listed.
      return { types: types.filter(({ kind }) => mayAttach(call, kind)) };
    },
  }),
  'mail-record-document-file': mailOperation('record-document-file', {
    input: recordMark,
    async run(mark, call) {
      requireRecordRight(call, [mark]);
      const { content, contentType, filename } = await buildPatientDocumentFile(call, mark);
      return file(content, { type: contentType, name: filename });
    },
  }),
  /** For documents that left from another doctor's mailbox. */
  'mail-record-sent': mailOperation('record-sent', {
    input: { marks: listOf(record(recordMark)), recipients: z.string() },
    // No mail leaves here. The sending took place elsewhere, and this only marks the documents in
    // this doctor's record, once the right to them is checked.
    run({ marks, recipients }, call) {
      requireRecordRight(call, marks);
      markRecordDocumentsSent(call, marks, recipients);
    },
  }),
  /**
   * Takes an attachment of this doctor's mailboxes, or a colleague's: its `name`, and its bytes as the upload or as
   * `data` in Base64.
   */
  'mail-save-to-record': mailOperation('save-to-record', {
    once: true,
    ...withFiles,
    input: {
      patientId: rowId,
      ref: messageRef.optional(),
      partId: serverId.optional(),
      name: shortText.optional(),
      data: z.string().optional(),
      /** The sender's address, if the patient was chosen by it. */
      address: shortText.nullish(),
    },
    run(request, call) {
      // Filing into a patient's record takes this permission on top of the `email.access` that
      // each mail operation needs.
      requirePermission(call, 'patients.profile');
      return saveAttachmentToRecord(call, request);
    },
  }),
};

/** A doctor at whom the user has no mail right is among the failed, with "permission_denied". */
export const practiceMailOperations = {
  /** Files an attachment of another doctor's mailbox, whose server may not reach this doctor's. */
  'mail-save-to-colleague-record': operation('desktop', {
    needs: 'delegated',
    seconds: 260,
    input: {
      ...{ from: doctorCode, ref: messageRef, partId: serverId },
      ...{ patientId: rowId, name: shortText, address: shortText.nullish() },
    },
    // Two calls follow each other, each with up to 130 seconds of its own, which adds up to the
    // 260 declared above. `ref` and `partId` belong to the mailbox at `from`, so they are kept out
    // of `record`, which goes to this doctor.
    async run({ from, ref, partId, ...record }, call) {
      const attachment = await call.ask(mailOperations['mail-attachment'], { ref, partId }, from);
      const upload = attachment.open().body;
      // The bytes travel as the upload and not as `data`, because Base64 would add a third: 60 MB
      // would become 80 MB.
      return call.ask(mailOperations['mail-save-to-record'], record, undefined, undefined, { upload });
    },
  }),
  'practice-mail-accounts': operation('desktop', {
    needs: 'delegated',
    others: true,
    reads: 'mail-accounts',
    // The scope is set here because the default, `doctor`, would leave out the shared mailboxes.
    run: (_, call) => call.ofPractice(mailOperations['mail-accounts'], { scope: 'practice' }),
  }),
  'practice-mail-unread': operation('desktop', {
    needs: 'delegated',
    others: true,
    reads: ['mail', 'mail-accounts'],
    run: (_, call) => call.ofPractice(mailOperations['mail-unread'], { scope: 'practice' }),
  }),
  'practice-mail-match': operation('desktop', {
    needs: 'delegated',
    others: true,
    reads: 'patients',
    input: { addresses },
    // The input goes on unchanged, and `mail-match` declares the same shape for it, so the two
    // must change together.
    run: (input, call) => call.ofPractice(mailOperations['mail-match'], input),
  }),
  'practice-mail-recipients': operation('desktop', {
    needs: 'delegated',
    others: true,
    input: { query: shortText },
    run: (input, call) => call.ofPractice(mailOperations['mail-recipients'], input),
  }),
  'practice-mail-patients-search': operation('desktop', {
    needs: 'delegated',
    others: true,
    input: { query: shortText },
    run: (input, call) => call.ofPractice(mailOperations['mail-patients-search'], input),
  }),
};

/**
 * A shortcut for operations that need the mailbox alone. `mail-messages` also looks at the account
 * and so calls `mailboxOf` itself. It may stand below its uses because they run only when an
 * operation is called, after the module has loaded.
 */
const open = async (call: Call, id: number) => (await mailboxOf(call, id)).mailbox;
