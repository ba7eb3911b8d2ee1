/*
 * Gathers what is needed to mail one document, then shows the letter form with a proposed text and
 * recipient. One query collects the sender, the document's copies, the patient, the doctor and the
 * templates, and its result decides between a notice about the sender, a warning that the document
 * is not found, and the form. The sending state is held here and passed down, because it also
 * decides whether the dialog can be closed.
 */
import { Alert, Select } from '@mantine/core';
import { useQuery } from '@tanstack/react-query';
import { useId, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { doctorName, joined } from '#shared/documents/people.ts';
import { usableAddresses } from '#shared/mail/addresses.ts';
import { defaultEmailTemplates } from '#shared/mail/invoice-emails.ts';
import { fillTemplate } from '#shared/mail/templates.ts';
import { useRequest } from '../../data/operations.ts';
import { refusalText } from '../../data/refusals.ts';
import type { DocumentEmailProps } from '../../record/extension-points.ts';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { Answered } from '../../ui/pages/states.tsx';
import { DocumentLetter } from './document-letter.tsx';
import { SenderNotice } from './sender-notice.tsx';

/**
 * A copy without an addressee gets the key "", one with addressee 12 gets "12". The initial null
 * of the chosen key equals neither, so no copy is preselected.
 */
const keyOf = ({ addressee }: { addressee?: number }) => String(addressee ?? '');

/** Mails one document of a patient's record from the doctor's sending mailbox. */
export function DocumentEmailModal({
  patientId,
  document,
  letter: proposed,
  onSent,
  onClose,
}: DocumentEmailProps) {
  const { t } = useTranslation();
  const request = useRequest();
  const mark = { patientId, kind: document.kind, documentId: document.id };
  // The id in the key belongs to this dialog alone, and gcTime 0 drops the result once it closes,
  // so the next opening gathers everything afresh.
  const prepared = useQuery({
    queryKey: ['document-email', useId()],
    gcTime: 0,
    async queryFn() {
      // The requests run side by side, and a failure of one fails the whole preparation. The
      // settings are the exception: their failure becomes null, and the default templates are
      // used. The first request names no invoices, as just its sender is read.
      const [{ sender }, { document: names }, patient, doctor, settings] = await Promise.all([
        request('prepare-invoice-emails', { ids: [] }),
        request('prepare-dossier-document-email', mark),
        request('get-patient', { id: patientId }),
        request('get-doctor', {}),
        request('get-invoice-email-settings', {}).catch(() => null),
      ]);
      // The caller's values are spread last, so a documentTitle among them replaces the title from
      // the server.
      const texts = fillTemplate(
        (settings?.templates ?? defaultEmailTemplates)[proposed?.template ?? 'document'],
        {
          patientName: joined(' ', patient?.surname, patient?.name),
          documentTitle: names?.title ?? '',
          doctorName: doctor ? doctorName(doctor) : '',
          ...proposed?.values,
        },
      );
      // The first usable address of the patient is proposed; without one the recipient field
      // starts empty.
      return { sender, names, letter: { ...texts, recipient: usableAddresses(patient?.email)[0] ?? '' } };
    },
  });
  const [isSending, setSending] = useState(false);
  const [chosen, setChosen] = useState<string | null>(null);

  return (
    <Dialog
      size="form"
      title={t('invoiceEmails.send.title', 'Envoyer par e-mail')}
      onClose={isSending ? undefined : onClose}
    >
      <Answered by={prepared}>
        {({ sender, names, letter }) => {
          if (!sender || sender.smtpMissing) return <SenderNotice email={sender?.email} onClose={onClose} />;
          if (!names) return <Alert color="yellow">{refusalText('document_not_found')}</Alert>;
          const isAsked = names.copies.length > 1;
          // A single copy is taken without asking. With several, this stays undefined until one is
          // chosen, and the form shows the document's title in place of a file name.
          const copy = isAsked ? names.copies.find((each) => keyOf(each) === chosen) : names.copies[0];
          return (
            <DocumentLetter
              {...{ isSending, setSending, onSent, onClose }}
              document={{ ...mark, addressee: copy?.addressee }}
              fileName={copy?.fileName ?? names.title}
              sender={sender.email}
              proposed={letter}
            >
              {isAsked && (
                <Select
                  label={t('mail.copy', 'Exemplaire')}
                  required
                  allowDeselect={false}
                  disabled={isSending}
                  data={names.copies.map((each) => ({ value: keyOf(each), label: each.name }))}
                  value={chosen}
                  // The form reads the field's text as soon as a copy is chosen.
                  searchValue={copy?.name ?? ''}
                  onChange={setChosen}
                />
              )}
            </DocumentLetter>
          );
        }}
      </Answered>
    </Dialog>
  );
}
