import { randomUUID } from 'node:crypto';
import type { OutgoingMail } from './mailbox.ts';

export const newMessageId = ({ from }: OutgoingMail): string =>
  `<${randomUUID()}@${from.address.split('@').at(-1)}>`;

/** Builds the MIME message. Only the sender's own copies keep the Bcc header. */
export async function buildRawMessage(
  mail: OutgoingMail,
  { keepBcc, messageId = newMessageId(mail) }: { keepBcc: boolean; messageId?: string },
): Promise<Buffer> {
  const { default: MailComposer } = await import('nodemailer/lib/mail-composer');
  const message = new MailComposer({
    ...mail,
    ...{ to: recipients(mail.to), cc: recipients(mail.cc), bcc: recipients(mail.bcc) },
    messageId,
    disableFileAccess: true,
    disableUrlAccess: true,
  }).compile();
  message.keepBcc = keepBcc;
  return message.build();
}

/** A draft keeps what isn't a complete address yet: from a text, the composer would leave it out. */
const recipients = (addresses: readonly string[] = []) => addresses.map((address) => ({ name: '', address }));
