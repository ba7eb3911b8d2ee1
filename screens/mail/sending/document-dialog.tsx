import { Alert, Group, Text, Textarea, TextInput } from '@mantine/core';
import { IconPaperclip } from '@tabler/icons-react';
import { useQuery } from '@tanstack/react-query';
import { useId, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { doctorName, joined } from '#shared/documents/people.ts';
import { isEmail } from '#shared/email.ts';
import { usableAddresses } from '#shared/mail/addresses.ts';
import { defaultEmailTemplates, type EmailTemplate, emailTextProblem } from '#shared/mail/invoice-emails.ts';
import { fillTemplate } from '#shared/mail/templates.ts';
import { notifySuccess } from '../../data/notifications.ts';
import { useRequest } from '../../data/operations.ts';
import { errorText, refusalText } from '../../data/refusals.ts';
import type { DocumentEmailProps } from '../../record/extension-points.ts';
import { Dialog } from '../../ui/dialog.tsx';
import { Form } from '../../ui/form.tsx';
import { Answered } from '../../ui/states.tsx';
import { Detail, isUnconfirmed } from '../failure.tsx';
import { type InvoiceEmailOutcome, outcomeOf } from './invoice-run.ts';
import { SenderNotice } from './sender-notice.tsx';
import { unconfirmedText } from './words.ts';

type Letter = EmailTemplate & { recipient: string };

/** Mails one document of a patient's record from the doctor's sending mailbox. */
export function DocumentEmailModal({ patientId, document, onClose }: DocumentEmailProps) {
  const { t } = useTranslation();
  const request = useRequest();
  const mark = { patientId, kind: document.kind, documentId: document.id };
  const prepared = useQuery({
    queryKey: ['document-email', useId()],
    gcTime: 0,
    async queryFn() {
      const [{ sender }, { document: names }, patient, doctor, settings] = await Promise.all([
        request('prepare-invoice-emails', { ids: [] }),
        request('prepare-dossier-document-email', mark),
        request('get-patient', { id: patientId }),
        request('get-doctor', {}),
        request('get-invoice-email-settings', {}).catch(() => null),
      ]);
      const texts = fillTemplate((settings?.templates ?? defaultEmailTemplates).document, {
        patientName: joined(' ', patient?.surname, patient?.name),
        documentTitle: names?.title ?? '',
        doctorName: doctor ? doctorName(doctor) : '',
      });
      return { sender, names, letter: { ...texts, recipient: usableAddresses(patient?.email)[0] ?? '' } };
    },
  });
  const [edited, setEdited] = useState<Letter | null>(null);
  const [isTried, setTried] = useState(false);
  const [isSending, setSending] = useState(false);
  const [problem, setProblem] = useState<InvoiceEmailOutcome | null>(null);

  async function send(letter: Letter) {
    setTried(true);
    if (!isEmail(letter.recipient.trim()) || emailTextProblem(letter)) return false;
    setSending(true);
    const outcome = await request('send-dossier-document-email', { ...letter, ...mark }).then(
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
    onClose();
    return true;
  }

  return (
    <Dialog
      size="form"
      title={t('invoiceEmails.send.title', 'Envoyer par e-mail')}
      onClose={isSending ? undefined : onClose}
    >
      <Answered by={prepared}>
        {({ sender, names, letter: proposed }) => {
          if (!sender || sender.smtpMissing) return <SenderNotice email={sender?.email} onClose={onClose} />;
          if (!names) return <Alert color="yellow">{refusalText('document_not_found')}</Alert>;
          const letter = edited ?? proposed;
          const wrong = isEmail(letter.recipient.trim()) ? emailTextProblem(letter) : 'recipient_invalid';
          const field = (name: keyof Letter) => ({
            value: letter[name],
            readOnly: isSending,
            error: isTried && wrong?.startsWith(name) && refusalText(wrong),
            onChange: (event: { currentTarget: { value: string } }) =>
              setEdited({ ...letter, [name]: event.currentTarget.value }),
          });
          return (
            <Form submit={t('mail.send', 'Envoyer')} onSubmit={() => send(letter)} onCancel={onClose}>
              <div>
                <Text c="dimmed">
                  {t('invoiceEmails.send.from', 'De : {{email}}', { email: sender.email })}
                </Text>
                <Group gap="xs">
                  <IconPaperclip size={16} />
                  {names.fileName}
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
              <Textarea
                label={t('mail.body', 'Message')}
                autosize
                minRows={6}
                maxRows={14}
                {...field('body')}
              />
              {problem && !isSending && (
                <Alert color={problem.type === 'unconfirmed' ? 'yellow' : 'red'}>
                  {problem.text}
                  <Detail>{problem.detail}</Detail>
                </Alert>
              )}
            </Form>
          );
        }}
      </Answered>
    </Dialog>
  );
}
