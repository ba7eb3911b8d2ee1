/*
 * Lists the stored patient summaries and starts from there what can be done with one: edit,
 * preview as PDF, send, delete, or print the list. The query is asked without limits, and the
 * range of sending days is applied here, on the client. Three pieces of state decide what lies
 * over the list: isAdding for the patient picker, edited for the editor and shown for the PDF
 * frame; a choice in the picker leads from the first to the second. A link to this page can preset
 * the filters through the router's location state.
 */
import { ActionIcon, Button, Group } from '@mantine/core';
import {
  IconFilePlus,
  IconFileTypePdf,
  IconPencil,
  IconPrinter,
  IconSend,
  IconTrash,
} from '@tabler/icons-react';
import { useMutation } from '@tanstack/react-query';
import { use, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useLocation } from 'react-router';
import { addMonths, localDay, parseMoment, printedMoment } from '#shared/dates.ts';
import { formatMatricule } from '#shared/patients/matricule.ts';
import { notifyError } from '../../data/notifications.ts';
import {
  type AnswerOf,
  fileUrl,
  type InputOf,
  upload,
  useAction,
  useAnswer,
  WindowDoctor,
} from '../../data/operations.ts';
import { DocumentPreview } from '../../files/preview/document-preview.tsx';
import { FilePreviewFrame } from '../../files/preview/preview-frame.tsx';
import { PatientPicker } from '../../patients/search/patient-picker.tsx';
import { DateField } from '../../ui/forms/date-field.tsx';
import { useFields } from '../../ui/forms/use-fields.ts';
import { DataTable } from '../../ui/lists/data-table.tsx';
import { confirm } from '../../ui/pages/confirm.tsx';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { ListPage } from '../../ui/pages/layouts.tsx';
import { Empty } from '../../ui/pages/states.tsx';
import { AdultPatientSummaryEditor } from './editor.tsx';
import { OVERDUE_MONTHS } from './overdue.ts';
import { useSendSummary } from './send.tsx';

type Summary = AnswerOf<'get-adult-patient-summaries'>[0];

/** The patient summaries: who has one, when it was sent, and what to do with it. */
export function AdultPatientSummariesPage() {
  const { t } = useTranslation();
  const doctor = use(WindowDoctor);
  // Null when the page is opened without location state, hence the optional chaining further down.
  // The cast is not checked at run time. filterMatricule becomes the first filter of the matricule
  // column; filterExpired presets the end date and turns the order of the rows round.
  const asked = useLocation().state as { filterMatricule?: string; filterExpired?: boolean } | null;
  const isExpired = asked?.filterExpired === true;
  // For a visitor sent by the overdue alert on 10 March, the range starts out open at the
  // beginning and ends on 10 September of the year before. Both days are ordinary field values, so
  // the user can change them afterwards.
  const [{ from, to }, field] = useFields({
    from: null as string | null,
    to: isExpired ? addMonths(localDay(), -OVERDUE_MONTHS) : null,
  });
  const summaries = useAnswer('get-adult-patient-summaries', {});
  // Holds a patient's id and not a row, because the picker can name a patient who has no row in
  // the list yet.
  const [edited, setEdited] = useState<number | null>(null);
  // bytes is either the document that the print request returned or the address that fileUrl
  // builds for a single summary. The same preview takes both.
  const [shown, setShown] = useState<{ title: string; bytes: Blob | string } | null>(null);
  // Handed to the table as shownRows and read at the click on the print button. The printed list
  // therefore follows this ref, not rows, which knows nothing of the column filters.
  const listed = useRef<readonly Summary[]>([]);
  const [isAdding, setAdding] = useState(false);
  const send = useSendSummary();
  const remove = useAction('delete-adult-patient-summary', {
    done: t('adultPatientSummary.deleteSuccess', 'Le résumé est supprimé.'),
  });
  const print = useMutation({
    // The window's doctor goes along with the request, as he does in the fileUrl call for a single
    // summary.
    mutationFn: (input: InputOf<'print-adult-patient-summaries'>) =>
      upload('print-adult-patient-summaries', input, [], { doctor }),
    onSuccess: (bytes) =>
      setShown({ title: t('adultPatientSummary.pageTitle', 'Résumés patient adulte'), bytes }),
    onError: notifyError,
  });

  const sentOn = ({ sent_to_esante_at: sent }: Summary) => parseMoment(sent);
  // With neither limit set, each row passes, unsent ones included. Once one limit is set, a row
  // without a sending day drops out. Both limits are inclusive: from the 1st to the 31st keeps a
  // summary sent on the 31st at 18:00.
  const isShown = (row: Summary) => {
    const sent = sentOn(row);
    // Reduces the moment to its local day before comparing, so the hour of sending plays no part.
    // A missing moment stays null, which the next line tests for.
    const day = sent && localDay(sent);
    return !(from || to) || (day !== null && (!from || day >= from) && (!to || day <= to));
  };
  const rows = summaries.data?.filter(isShown);
  // Reversing in place is harmless because filter has just made a new array. Done on
  // summaries.data itself, it would change the cached answer and flip the order again at each
  // render.
  if (isExpired) rows?.reverse();
  // Skips an empty or missing part, so that no stray space is left at either end.
  const nameOf = ({ surname, name }: Summary) => [surname, name].filter(Boolean).join(' ');

  async function askToDelete(row: Summary) {
    const isSure = await confirm({
      title: t('adultPatientSummary.deleteConfirmTitle', 'Supprimer ce résumé ?'),
      message: t(
        'adultPatientSummary.deleteConfirmText',
        'Le résumé de {{patient}} sera supprimé dans Vuzo. Ce qui est déjà dans le dossier partagé y reste.',
        { patient: nameOf(row) },
      ),
      yes: t('commonButtons.delete', 'Supprimer'),
    });
    // The patient's id is enough to name the summary: the table too uses it as the row's key, so
    // it counts on one summary per patient.
    if (isSure) remove.mutate({ patientId: row.patient_id });
  }
  // A plain function called while rendering, not a component. The button shows just an icon, so
  // label serves both as tooltip and as accessible name. isRunning puts the loader on one row
  // alone: callers compare the id of the running task with that of the row.
  const button = (
    label: string,
    Icon: typeof IconPencil,
    onClick: () => void,
    isRunning = false,
    color?: string,
  ) => (
    <ActionIcon aria-label={label} title={label} loading={isRunning} color={color} onClick={onClick}>
      <Icon size={16} />
    </ActionIcon>
  );

  return (
    <ListPage
      toolbar={
        <Group gap="sm">
          <DateField
            means="last"
            w="11rem"
            aria-label={t('adultPatientSummary.sentFrom', 'Envoyés du')}
            placeholder={t('adultPatientSummary.sentFrom', 'Envoyés du')}
            {...field('from')}
          />
          <DateField
            means="last"
            w="11rem"
            aria-label={t('adultPatientSummary.sentTo', 'Envoyés jusqu’au')}
            placeholder={t('adultPatientSummary.sentTo', 'Envoyés jusqu’au')}
            {...field('to')}
          />
        </Group>
      }
      actions={
        <Button
          variant="default"
          leftSection={<IconPrinter size={16} />}
          disabled={!rows?.length}
          loading={print.isPending}
          onClick={() => print.mutate({ patientIds: listed.current.map((row) => row.patient_id) })}
        >
          {t('adultPatientSummary.downloadAllPdf', 'Liste en PDF')}
        </Button>
      }
      mainAction={
        <Button leftSection={<IconFilePlus size={16} />} onClick={() => setAdding(true)}>
          {t('adultPatientSummary.new', 'Nouveau résumé')}
        </Button>
      }
    >
      <DataTable
        label={t('adultPatientSummary.pageTitle', 'Résumés patient adulte')}
        rows={{ ...summaries, data: rows }}
        shownRows={listed}
        keyOf={({ patient_id }) => patient_id}
        onOpen={({ patient_id }) => setEdited(patient_id)}
        empty={
          <Empty>
            {summaries.data?.length
              ? t('adultPatientSummary.noneSent', 'Aucun résumé n’a été envoyé dans cette période.')
              : t('adultPatientSummary.none', 'Il n’y a pas encore de résumé patient.')}
          </Empty>
        }
        columns={[
          {
            title: t('adultPatientSummary.surname', 'Nom'),
            value: ({ surname }) => surname,
            filterBy: ({ surname }) => surname,
          },
          {
            title: t('adultPatientSummary.firstname', 'Prénom'),
            value: ({ name }) => name,
            filterBy: ({ name }) => name,
          },
          {
            title: t('adultPatientSummary.matricule', 'Matricule'),
            value: ({ matricule }) => formatMatricule(matricule),
            // Joins the matricule as stored and as displayed, so that text typed in either form
            // can match.
            filterBy: ({ matricule }) => `${matricule} ${formatMatricule(matricule)}`,
            firstFilter: asked?.filterMatricule,
          },
          {
            title: t('adultPatientSummary.sentOn', 'Envoyé le'),
            // The value stays the raw moment from the answer; the printed date, or the words for
            // an unsent summary, come from show.
            value: (row) => row.sent_to_esante_at,
            show: ({ sent_to_esante_at: sent }) =>
              sent ? printedMoment(sent) : t('adultPatientSummary.notSent', 'Pas envoyé'),
          },
        ]}
        actionsWidth="9rem"
        actions={(row) => (
          <Group gap={0} wrap="nowrap">
            {button(t('adultPatientSummary.edit', 'Modifier'), IconPencil, () => setEdited(row.patient_id))}
            {button(t('adultPatientSummary.downloadPdf', 'Voir le PDF'), IconFileTypePdf, () =>
              setShown({
                title: nameOf(row),
                bytes: fileUrl('download-adult-patient-summary', { patientId: row.patient_id }, doctor),
              }),
            )}
            {button(
              t('adultPatientSummary.sendPdf', 'Envoyer au dossier partagé'),
              IconSend,
              () => void send.run(row.patient_id),
              send.running === row.patient_id,
            )}
            {button(
              t('adultPatientSummary.delete', 'Supprimer'),
              IconTrash,
              () => askToDelete(row),
              remove.isPending && remove.variables.patientId === row.patient_id,
              'red',
            )}
          </Group>
        )}
      />
      {isAdding && (
        <Dialog title={t('adultPatientSummary.new', 'Nouveau résumé')} onClose={() => setAdding(false)}>
          <PatientPicker
            data-autofocus
            label={t('adultPatientSummary.patient', 'Patient')}
            value={null}
            onChange={(patientId) => {
              // An emptied field leaves the dialog open, so that the search can go on.
              if (patientId === null) return;
              // React applies this update and the next in one render, so the editor takes the
              // dialog's place without both being on screen.
              setAdding(false);
              setEdited(patientId);
            }}
          />
        </Dialog>
      )}
      {edited !== null && <AdultPatientSummaryEditor patientId={edited} onClose={() => setEdited(null)} />}
      {shown && (
        <FilePreviewFrame title={shown.title} onClose={() => setShown(null)}>
          <DocumentPreview takesFocus bytes={shown.bytes} name={shown.title} type="pdf" />
        </FilePreviewFrame>
      )}
    </ListPage>
  );
}
