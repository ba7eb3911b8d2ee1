/*
 * Prints letters and sends them to colleagues, for a new letter and for a stored one. Both dialogs
 * get their content from useLetter, which holds the recipients, splits the doctors into those
 * served electronically and those served on paper, and gives the print dialog its pages and jobs.
 * A new letter has to be stored before it is sent, because sending needs its id; a stored one
 * brings its id along.
 */
import { Switch, Text } from '@mantine/core';
import { useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { PageContext } from '#shared/documents/pages/context.ts';
import { fullName } from '#shared/documents/people.ts';
import { printable } from '#shared/documents/print.ts';
import { deliveryOf, letterJobs, patientAlone, recipientsOf, renderLetter } from '#shared/letters/letter.ts';
import { prescriptionEntries } from '#shared/prescriptions/pages.ts';
import {
  headOf,
  type PrescriptionHead,
  type TextEntry,
  trimLines,
} from '#shared/prescriptions/prescription.ts';
import { type LetterRecipients, manualAddressState } from '#shared/records/letter-recipients.ts';
import { useAction, useAnswer, useRequest } from '../../data/operations.ts';
import { useIsOwn } from '../../documents/print/signature-choice.tsx';
import { usePatient } from '../../patients/current-patient.ts';
import type { LetterDialogProps } from '../../prescriptions/extension-points.ts';
import { NewPrescriptionDialog, PrescriptionPrintDialog } from '../../prescriptions/print/print-dialog.tsx';
import { useExtensions } from '../../shell/extensions.tsx';
import { useFastPrint } from '../../ui/print/fast-print.ts';
import { UnmatchedTexts } from '../../ui/unmatched-texts.ts';
import { letterDeliveries } from '../extension-points.ts';
import { LetterRecipientsPanel } from './recipients-panel.tsx';

/** Stores the composer's text or medicines as a letter, and prints it for each recipient. */
export function NewLetterDialog({ patientId, content, store, notice, onClose }: LetterDialogProps) {
  const request = useRequest();
  const patient = usePatient(patientId).data;
  // The history reads a text's lines trimmed, and a reprint must look like the first print.
  const text = trimLines(prescriptionEntries(content).join('\n')).trimEnd();
  // Everything not named here goes on to the dialog unchanged, including send and enclose. The
  // patient's name is empty until the patient has loaded.
  const { recipients, deliveryFor, letterId, ...letter } = useLetter(
    text,
    patientAlone,
    patient ? fullName(patient) : '',
  );
  async function save(head: PrescriptionHead, storedId: number | null) {
    // The null for valid_until stands after the spread head and so overrides its value.
    const body = {
      ...{ ...head, valid_until: null, text, is_letter: true, letter_recipients: recipients },
      letter_delivery: deliveryFor(head),
    };
    // The id is kept in the ref as well as returned, because deliver reads it from there.
    letterId.current = await store(storedId, 'add-text', { patientId, ...body }, (id) =>
      request('update-text', { id, ...body, base: null }),
    );
    return letterId.current;
  }
  return (
    <NewPrescriptionDialog
      {...letter}
      {...{ patientId, save, notice, onClose }}
      id={useAnswer('get-texts-next-id', {})}
    />
  );
}

/** Reprints a letter of the history. A change of its recipients holds for this print only. */
export function StoredLetterDialog({
  entry,
  context,
  onClose,
}: {
  entry: TextEntry;
  context: PageContext;
  onClose(): void;
}) {
  const isOwn = useIsOwn(context.doctor);
  // Fields are picked by name here: send, pdfLabel and enclose aren't passed on, so a reprint can
  // deliver only as part of printing, through jobsOf.
  const { title, isLetter, isIncomplete, isPrintDisabled, printLabel, render, jobsOf, children } = useLetter(
    entry.list.join('\n'),
    recipientsOf(entry),
    fullName(context.patient),
    isOwn ? entry : null,
  );
  return (
    <PrescriptionPrintDialog
      {...{ title, isLetter, isIncomplete, isPrintDisabled, printLabel, render, jobsOf, children }}
      id={entry.id}
      head={headOf(entry)}
      context={context}
      onClose={onClose}
    />
  );
}

const never = () => false;
/**
 * These defaults fill the places of the two hooks when no delivery is registered, so useLetter can
 * call them without a condition.
 */
const sendNothing = () => async () => [];

/**
 * What a letter adds to the prescriptions' print dialog. `entry` is the stored letter; null for a colleague's, which is
 * only printed.
 */
function useLetter(text: string, initial: LetterRecipients, patientName: string, entry?: TextEntry | null) {
  const { t } = useTranslation();
  const [recipients, setRecipients] = useState(initial);
  const [address, setAddress] = useState<string | null>(null);
  const [searched, setSearched] = useState('');
  // The panel's open search text is kept here under a single empty key, whatever key keep is
  // called with. No text gives an empty record.
  const texts: Record<string, string> = searched ? { '': searched } : {};
  const untaken = {
    texts,
    keep: (_: string, text: string | null) => setSearched(text ?? ''),
  };
  const config = useAnswer('get-printers-config', {});
  const keep = useAction('set-printers-config');
  // The choice last made in this dialog wins over the loaded config, so the switch doesn't wait
  // for a reload. Before the config arrives it is off.
  const isDuplex = keep.variables?.settings?.letter?.duplex ?? config.data?.settings.letter.duplex ?? false;
  const { patient_copies: copies, doctors } = recipients;
  // Only the first registered delivery is used.
  const { name, useIsReady = never, useSend = sendNothing } = useExtensions(letterDeliveries)[0] ?? {};
  // The hook stands before the test of entry so that it runs on every render. An entry of null
  // rules out delivery, while undefined, as for a new letter, allows it.
  const delivery = useIsReady() && entry !== null ? name : undefined;
  const send = useSend();
  const [stored] = useState(entry ? deliveryOf(entry) : undefined);
  const letterId = useRef(entry?.id);
  const sent = useRef({ key: stored?.key ?? crypto.randomUUID(), content: '' });
  /** What says something else is another letter, even if it is the same one in the record. */
  const keyOf = ({ created_at }: PrescriptionHead) => {
    const content = JSON.stringify([text, created_at]);
    // The first call only notes the content, so a stored letter keeps its stored key. Later calls
    // with the same text and date return the same key, and a changed date or text gives a new one.
    if (sent.current.content && sent.current.content !== content) sent.current.key = crypto.randomUUID();
    sent.current.content = content;
    return sent.current.key;
  };
  // A stored letter starts with the colleagues it was meant for; a new one starts with none.
  const [sentTo, setSentTo] = useState<ReadonlySet<number>>(new Set(stored?.colleagues));
  // Without a usable delivery nobody counts as served electronically, and all doctors fall to
  // paper.
  const isSentTo = ({ id }: { id: number }) => !!delivery && sentTo.has(id);
  const colleagues = doctors.filter(isSentTo);
  // Whoever had the letter before this dialog gets it again only on paper.
  const receipts = stored?.sent ?? [];
  // With doctors 1, 2 and 3, sentTo holding 1 and 2, and a receipt for 1, colleagues are 1 and 2,
  // missing is 2 and onPaper is 3.
  const missing = colleagues.filter(({ id }) => !receipts.some((receipt) => receipt.id === id));
  const onPaper = doctors.filter((doctor) => !isSentTo(doctor));
  const deliver = async (head: PrescriptionHead, context: PageContext) => {
    // Each colleague gets a page addressed to him alone, but all go out in one call.
    const letters = missing.map((colleague) => ({
      colleague,
      html: printable(renderLetter(text, head, context, [colleague])),
    }));
    // The id has to be set by now, by a save or by the stored entry. If nobody is missing, send
    // isn't called at all.
    return letters.length ? send({ id: letterId.current!, key: keyOf(head), context, text, letters }) : [];
  };
  const { printHtml } = useFastPrint();
  // For sending without a print job. The returned pages are printed one after another, and a
  // failed print goes to that page's own handler; a failed delivery rejects the whole call.
  const sendAlone = async (head: PrescriptionHead, context: PageContext) => {
    for (const { html, onPrintFailed } of await deliver(head, context))
      await printHtml(html, { copies: 1 }).catch(onPrintFailed);
  };
  const isPending = manualAddressState(address).pending;
  const isForNobody = !copies && !doctors.length;
  return {
    recipients,
    letterId,
    // Names all chosen colleagues, including those who already have a receipt. It uses keyOf as
    // deliver does, so record and delivery share a key while text and date stay the same.
    deliveryFor: (head: PrescriptionHead) =>
      delivery ? { key: keyOf(head), colleagues: colleagues.map(({ id }) => id) } : undefined,
    send: colleagues.length ? sendAlone : undefined,
    title: t('printOrdonnanceModal.letter', 'Lettre'),
    isLetter: true,
    isIncomplete: isPending || searched !== '',
    isPrintDisabled: !copies && !onPaper.length && !missing.length,
    printLabel: missing.length ? t('printOrdonnanceModal.printAndSend', 'Imprimer et envoyer') : undefined,
    pdfLabel: missing.length
      ? t('printOrdonnanceModal.pdfAndSend', 'Enregistrer en PDF et envoyer')
      : undefined,
    // A null addressee comes first if the patient gets copies, and also if there is no recipient,
    // so that the preview isn't empty. With no copies and two doctors, only their two pages are
    // shown.
    render: (_: number, head: PrescriptionHead, context: PageContext) =>
      renderLetter(text, head, context, copies || isForNobody ? [null, ...doctors] : doctors),
    jobsOf: async (head: PrescriptionHead, context: PageContext) => {
      // Delivery comes before the jobs are built: if it rejects, no job is returned and nothing is
      // printed.
      const enclosed = await deliver(head, context);
      // Only the doctors on paper go in, so whoever is served electronically gets no sheet as
      // well. Pages that came back from the delivery are added at the end, one copy each.
      const jobs = letterJobs({ ...recipients, doctors: onPaper }, isDuplex);
      return [
        ...jobs.map(({ addressees, copies }) => ({
          html: printable(renderLetter(text, head, context, addressees)),
          copies,
          duplex: isDuplex,
        })),
        ...enclosed.map((page) => ({ ...page, copies: 1 })),
      ];
    },
    // Calling this sends the letter too; it isn't a mere look at the pages.
    enclose: async (head: PrescriptionHead, context: PageContext) =>
      (await deliver(head, context)).map(({ html }) => html),
    children: (
      <>
        <UnmatchedTexts value={untaken}>
          <LetterRecipientsPanel
            {...{ patientName, recipients, address, searched, delivery, sentTo, receipts }}
            onChange={setRecipients}
            onSentToChange={setSentTo}
            onAddressChange={(address) => {
              setAddress(address);
              // A leftover search text keeps the dialog incomplete, so it is cleared as soon as
              // the address changes.
              setSearched('');
            }}
          />
        </UnmatchedTexts>
        {isPending && (
          <Text size="xs" c="dimmed">
            {t(
              'printOrdonnanceModal.manualDoctorPending',
              'Ajoutez cette adresse ou annulez-la avant d’imprimer.',
            )}
          </Text>
        )}
        <Switch
          label={t('printOrdonnanceModal.duplex', 'Recto verso')}
          checked={isDuplex}
          onChange={(event) => keep.mutate({ settings: { letter: { duplex: event.currentTarget.checked } } })}
        />
      </>
    ),
  };
}
