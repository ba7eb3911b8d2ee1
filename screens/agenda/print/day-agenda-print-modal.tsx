/*
 * Lets the user choose what a printed day contains, previews it, and prints it or saves it as a
 * PDF. The day's appointments and the doctor's details are fetched, cancelled appointments are
 * dropped, and the rest becomes one HTML string at each render, so a ticked option shows at once.
 * The preview and the print panel get the same string.
 */
import { Checkbox, Stack, Text } from '@mantine/core';
import { use, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { CalendarPerson } from '#shared/agenda/persons.ts';
import { sanitizeFileNamePart } from '#shared/documents/pdf-file-name.ts';
import { joined, practiceLines } from '#shared/documents/people.ts';
import { useAnswer, WindowDoctor } from '../../data/operations.ts';
import { type Text as Label, text } from '../../data/text.ts';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { Failed } from '../../ui/pages/states.tsx';
import { PrintPanel } from '../../ui/print/print-panel.tsx';
import { SheetPreview } from '../../ui/print/sheet-preview.tsx';
import { useAppointments } from '../appointments.ts';
import { copyText } from '../page/read-only.tsx';
import { useAgendaView, useViewSlice } from '../view-store.ts';
import { buildDayAgendaDocument } from './day-agenda-document.ts';
import classes from './print.module.css';
import { type DayAgendaPrintOptions, usePrintOptions } from './print-options.ts';

/**
 * The name is also the key under which the option is read and changed. The third member marks a
 * detail of the patient column: it is indented, and disabled while that column is off.
 */
type Option = [name: keyof DayAgendaPrintOptions, label: Label, isPatientDetail?: true];

/**
 * Built once when the module loads, so it holds keys with their French texts. The translation
 * happens at render, in the language of that moment.
 */
const sections: [Label, Option[]][] = [
  [
    text('calendar.printDay.sectionColumns', 'Contenu'),
    [
      ['showPatient', text('calendar.printDay.optionPatient', 'Patient')],
      ['showBirthDate', text('calendar.printDay.optionBirthDate', 'Date de naissance'), true],
      ['showMatricule', text('calendar.printDay.optionMatricule', 'Matricule'), true],
      ['showPhone', text('calendar.printDay.optionPhone', 'Téléphone'), true],
      ['showAddress', text('calendar.printDay.optionAddress', 'Adresse'), true],
      ['showReason', text('calendar.printDay.optionReason', 'Raison de la visite')],
      ['showInternalNotes', text('calendar.printDay.optionInternalNotes', 'Notes internes')],
      ['showPatientNotes', text('calendar.printDay.optionPatientNotes', 'Notes du patient')],
    ],
  ],
  [
    text('calendar.printDay.sectionLayout', 'Mise en page'),
    [
      ['showCheckbox', text('calendar.printDay.optionCheckbox', 'Cases à cocher')],
      ['showGaps', text('calendar.printDay.optionGaps', 'Créneaux libres')],
      ['compact', text('calendar.printDay.optionCompact', 'Format compact')],
    ],
  ],
];

/** Prints one person's day, or saves it as a PDF. */
export function DayAgendaPrintModal({ person, day }: { person: CalendarPerson; day: string }) {
  const { t } = useTranslation();
  const agenda = useAgendaView();
  const { options, choose } = usePrintOptions(use(WindowDoctor));
  // Set by the print panel through `setLocked`. While it is true, the dialog ignores attempts to
  // close it.
  const [isPrinting, setPrinting] = useState(false);
  const appointments = useAppointments(person, { first: day, last: day });
  // Names the person's doctor outright, since the window itself has none when the whole practice
  // is shown.
  const doctor = useAnswer('get-doctor', {}, { doctor: person.doctorCode });
  // Undefined until the appointments are there, which holds the page back. An empty list does give
  // a page, one that says there are no appointments.
  const entries = appointments.data?.filter(({ appointmentStatus }) => appointmentStatus !== 'cancelled');
  // The read-only states are kept by doctor. Only the reason 'copy' puts a note on the page, with
  // the time at which the copy was saved.
  const state = useViewSlice(({ readOnly }) => readOnly[person.doctorCode]);
  // Empty while the doctor's details are loading and also if they can't be had.
  const practiceDetails = doctor.data
    ? joined(' · ', ...practiceLines(doctor.data), doctor.data.telephone)
    : '';
  // Waits for the doctor's request to settle, not to succeed: after a failure `isPending` is false
  // and the page is made without the practice's details. An error of the appointments weighs more:
  // it replaces the preview and hides the print panel, even if earlier data still gives a page.
  const html =
    entries && !doctor.isPending
      ? buildDayAgendaDocument({
          ...{ day, entries, practiceDetails, options },
          ...{ personName: person.name, practiceName: person.practiceName },
          copyNote: state?.reason === 'copy' ? copyText(state.savedAt) : null,
        })
      : undefined;
  // The day stands in the name in its raw form, as in "Agenda - 2026-03-14 - " followed by the
  // person's name, so files of one person sort by date.
  const fileName = sanitizeFileNamePart(
    joined(' - ', t('calendar.printDay.documentTitle', 'Agenda'), day, person.name),
  );
  // The print panel calls this directly once it has printed, past the `isPrinting` check that
  // guards the dialog's own closing.
  const close = () => agenda.set({ printing: null });
  return (
    <Dialog
      size="sheet"
      title={t('calendar.printDay.modalTitle', 'Imprimer la journée')}
      onClose={() => isPrinting || close()}
    >
      <div className={classes.panes}>
        <Stack gap="xl">
          {sections.map(([title, choices]) => (
            <Stack key={title.key} gap="sm" role="group" aria-label={t(title.key, title.french)}>
              <Text fw={600}>{t(title.key, title.french)}</Text>
              {choices.map(([name, label, isPatientDetail]) => (
                <Checkbox
                  key={name}
                  label={t(label.key, label.french)}
                  ml={isPatientDetail && 'lg'}
                  checked={options[name]}
                  disabled={isPatientDetail && !options.showPatient}
                  onChange={({ currentTarget }) => choose(name, currentTarget.checked)}
                />
              ))}
            </Stack>
          ))}
        </Stack>
        {appointments.error ? (
          <div>
            <Failed error={appointments.error} retry={appointments.refetch} />
          </div>
        ) : (
          <SheetPreview html={html} />
        )}
        {html && !appointments.error && (
          <PrintPanel paper={async () => ({ html, fileName })} onPrinted={close} setLocked={setPrinting}>
            <Text c="dimmed" ta="center">
              {t('calendar.printDay.appointmentsSummary', '{{count}} rendez-vous sur cette journée', {
                count: entries?.length,
              })}
            </Text>
          </PrintPanel>
        )}
      </div>
    </Dialog>
  );
}
