/*
 * Edits and sends the letter that accompanies one document. The proposed letter is copied into
 * local state, checked on each render, and sent together with the document's mark. A successful
 * send notifies, calls onSent and then onClose, whereas any other outcome stays on screen as an
 * alert above which the letter can still be changed.
 */
import { Alert, Group, Text, Textarea, TextInput } from '@mantine/core';
import { IconPaperclip } from '@tabler/icons-react';
import { type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { isEmail } from '#shared/email.ts';
import { type EmailTemplate, emailTextProblem } from '#shared/mail/invoice-emails.ts';
import type { RecordMark } from '#shared/mail/mail.ts';
import { notifySuccess } from '../../data/notifications.ts';
import { useCreate } from '../../data/operations.ts';
import { errorText, refusalText } from '../../data/refusals.ts';
import { Form } from '../../ui/forms/form.tsx';
import { Detail, isUnconfirmed } from '../failure.tsx';
import { type InvoiceEmailOutcome, outcomeOf } from './invoice-run.ts';
import { unconfirmedText } from './words.ts';

export type Letter = EmailTemplate & { recipient: string };

interface Props {
  document: RecordMark;
  fileName: string;
  /** The address that the letter leaves from. */
  sender: string;
  /**
   * Read once, on mounting: a new value passed later does not replace what the user has typed.
   */
  proposed: Letter;
  isSending: boolean;
  /**
   * Called with true before the request and false after it, so that the parent can keep its dialog
   * open meanwhile.
   */
  setSending(isSending: boolean): void;
  onSent?(): unknown;
  onClose(): void;
  /** What else the sender decides about. */
  children?: ReactNode;
}

/** The letter that goes with one document. The dialog around it must stay open while it is sent. */
export function DocumentLetter({
  document,
  fileName,
  sender,
  proposed,
  isSending,
  setSending,
  onSent,
  onClose,
  children,
}: Props) {
  const { t } = useTranslation();
  const create = useCreate();
  const [letter, setLetter] = useState(proposed);
  const [isTried, setTried] = useState(false);
  const [problem, setProblem] = useState<InvoiceEmailOutcome | null>(null);
  // The text is examined once the recipient passes, so one problem is reported at a time. The code
  // starts with the name of the field it concerns, which is how field() finds its place:
  // "recipient_invalid" appears under the recipient.
  const wrong = isEmail(letter.recipient.trim()) ? emailTextProblem(letter) : 'recipient_invalid';

  async function send() {
    // From the first attempt on, errors are shown and follow each keystroke; before it, an
    // unfinished letter is not marked as wrong.
    setTried(true);
    if (wrong) return false;
    setSending(true);
    // A rejection becomes an outcome too, so the lines below still run and unlock the fields. An
    // error that leaves open whether the mail went out is kept apart as "unconfirmed" and shown in
    // yellow, not red.
    const outcome = await create('send-dossier-document-email', { ...letter, ...document }).then(
      outcomeOf,
      (error): InvoiceEmailOutcome =>
        isUnconfirmed(error)
          ? { type: 'unconfirmed', text: unconfirmedText() }
          : { type: 'failed', text: errorText(error) },
    );
    setSending(false);
    if (outcome.type !== 'sent') {
      setProblem(outcome);
      return false;
    }
    notifySuccess(t('mail.sentTo', 'Envoyé à {{to}}.', { to: letter.recipient.trim() }));
    onSent?.();
    onClose();
    return true;
  }
  const field = (name: keyof Letter) => ({
    value: letter[name],
    readOnly: isSending,
    error: isTried && wrong?.startsWith(name) && refusalText(wrong),
    onChange: (event: { currentTarget: { value: string } }) =>
      setLetter({ ...letter, [name]: event.currentTarget.value }),
  });
  return (
    <Form submit={t('mail.send', 'Envoyer')} onSubmit={send} onCancel={onClose}>
      <div>
        <Text c="dimmed">{t('invoiceEmails.send.from', 'De : {{email}}', { email: sender })}</Text>
        <Group gap="xs">
          <IconPaperclip size={16} />
          {fileName}
        </Group>
      </div>
      <TextInput
        label={t('mail.to', 'À')}
        autoFocus
        autoComplete="off"
        spellCheck={false}
        {...field('recipient')}
      />
      <TextInput label={t('mail.subject', 'Objet')} {...field('subject')} />
      <Textarea label={t('mail.body', 'Message')} autosize minRows={6} maxRows={14} {...field('body')} />
      {children}
      {problem && !isSending && (
        <Alert color={problem.type === 'unconfirmed' ? 'yellow' : 'red'}>
          {problem.text}
          <Detail>{problem.detail}</Detail>
        </Alert>
      )}
    </Form>
  );
}
