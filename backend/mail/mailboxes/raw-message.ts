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
    messageId,
    disableFileAccess: true,
    disableUrlAccess: true,
  }).compile();
  message.keepBcc = keepBcc;
  return message.build();
}
