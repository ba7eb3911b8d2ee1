/*
 * Saves attachments and message sources from the desktop app and opens links found in mails. Both
 * saves read the whole upload into memory and end in the same helper, which scans the bytes before
 * it hands them to saveAs. Only attachments are judged by name and content first.
 */
import { Readable } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import { safePatientFileName } from '#shared/files/file-types.ts';
import { shortText, text } from '../../core/calls/fields.ts';
import { type Call, operation } from '../../core/operation.ts';
import { desktop } from '../../core/processes/desktop.ts';
import { saveAs } from '../../files/files.ts';
import { fail } from '../mail-error.ts';
import { classifyAttachment, cleanAttachmentName } from './attachments.ts';
import { scanWithDefender } from './virus-scan.ts';

/** The page holds the bytes already, and they may come from a colleague's mailbox. */
const needs = 'user';
const upload = { maxBytes: 100 * 1024 * 1024 };

export const localMailOperations = {
  'save-mail-attachment': operation('desktop', {
    needs,
    upload,
    input: { name: shortText },
    async run(input, call) {
      const name = cleanAttachmentName(input.name);
      const bytes = await buffer(call.upload);
      if (classifyAttachment(name, bytes).kind === 'blocked') fail('blocked', name);
      return save(name, bytes, call);
    },
  }),
  'save-mail-source': operation('desktop', {
    needs,
    upload,
    input: { name: shortText },
    async run({ name }, call) {
      // "Offer.EML" loses its ending and becomes "Offer.eml", not "Offer.EML.eml". A name of just
      // ".eml" leaves nothing, so it becomes "message.eml".
      const base = safePatientFileName(name.trim().replace(/\.eml$/i, '') || 'message');
      return save(`${base}.eml`, await buffer(call.upload), call);
    },
  }),
  /** Returns false for anything but a web address, or if no browser opens. */
  'open-mail-link': operation('desktop', {
    needs,
    input: { url: text('') },
    async run({ url }) {
      if (!URL.canParse(url) || !/^https?:$/.test(new URL(url).protocol)) return false;
      return desktop()
        .shell.openAddress(new URL(url).href)
        .then(
          () => true,
          () => false,
        );
    },
  }),
};

/**
 * Only the result 'threat' stops the save.
 */
async function save(name: string, bytes: Buffer, { language }: Call) {
  if ((await scanWithDefender(name, bytes)) === 'threat') fail('blocked', name);
  return saveAs({ name, isUntrusted: true, open: () => Readable.from([bytes]) }, language);
}
