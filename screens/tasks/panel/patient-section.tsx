/*
 * Shows whom a task concerns, or lets somebody choose. A known patient is shown with the way to
 * the record; otherwise there are proposals, followed by a search field or by the person named in
 * the lab result, for whom a card can be created. Proposals, search and new card all get the same
 * `choose`, which runs `take` and reports its errors. `take` then either changes the patient of
 * the task, with an offer to undo, or files the remaining pages of a scan that is already partly
 * filed.
 */
import { Alert, Button, Group, Text } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import { isInfant } from '#shared/labs/person.ts';
import { birthDateFromMatricule, formatMatricule } from '#shared/patients/matricule.ts';
import { birthDateOf, personOf } from '#shared/patients/same-person.ts';
import type { TaskDetail } from '#shared/tasks/task.ts';
import { notifyError } from '../../data/notifications.ts';
import { makeRequest } from '../../data/operations.ts';
import { useOpenPatient, usePatient } from '../../patients/current-patient.ts';
import { useHandOver } from '../../patients/open/hand-over.ts';
import { usePatientTabContextMenu } from '../../patients/open/tab-context-menu.tsx';
import { PatientPicker } from '../../patients/search/patient-picker.tsx';
import { useOpenVisit } from '../../record/history/open-visit.ts';
import { notifyWithAction } from '../../ui/pages/notify-with-action.tsx';
import { displayName } from '../board/task-pieces.tsx';
import { commentDrafts } from '../data/comment-drafts.ts';
import { CreatePatient, useNewCard } from './create-patient.tsx';
import { useIsOwn } from './own-task.ts';
import { notifyFiled } from './split-dialog.tsx';
import type { SectionProps } from './task-panel.tsx';

/** For whom the task is, with the way to the record; for a result of somebody unknown, the way to a card. */
export function PatientSection({
  proposedId,
  ...section
}: SectionProps & {
  /** Whom the document's text names. */
  proposedId: number | null;
}) {
  const { task, change, onOpen } = section;
  const { t } = useTranslation();
  // With a patient, this swaps the known one for the search field; without one, it swaps the
  // person of the lab result for it.
  const [isChoosing, setIsChoosing] = useState(false);
  const who = task.labSummary?.who;
  // Proposals end once the task has a patient. With `proposedId` 7 and likely patients 7 and 9,
  // `flat` gives 7, 7, 9 and the set leaves 7 and 9; a null `proposedId` becomes an empty array,
  // which `flat` drops. The document's proposal stays first.
  const proposed = task.patient ? [] : [...new Set([proposedId ?? [], task.likelyPatients].flat())];

  async function take(patientId: number | null) {
    setIsChoosing(false);
    // Choosing the present patient again, or nobody where there is nobody, only closes the search.
    if (patientId === (task.patient?.id ?? null)) return;
    if (task.scanFiledPages.length && patientId !== null) {
      // Some pages are in other records already: the others go into this one.
      const { uuid, doctorCode: toDoctor } = task;
      const input = { uuid, pages: 'rest' as const, toDoctor, toPatientId: patientId };
      // Nothing is left to do for this task then.
      await commentDrafts.send(task);
      const { task: added, source } = await makeRequest('split-scan', input, toDoctor);
      // The difference is what this step has filed: 2 pages before and 5 after are told as 3. No
      // `onOpen` is passed, since the new task is opened right away.
      notifyFiled(t, source.scanFiledPages.length - task.scanFiledPages.length, added);
      return onOpen(added);
    }
    // Kept for the undo. A first assignment has no earlier patient and so gets no notice, and
    // after a failure `change` has already told why.
    const before = task.patient;
    const changed = await change({ kind: 'patient', patientId });
    if (!changed || !before) return;
    const message = changed.patient
      ? t('tasks.board.toastPatientChanged', 'La tâche concerne maintenant {{to}}.', {
          to: displayName(changed.patient),
        })
      : t('tasks.board.toastPatientRemoved', 'La tâche n’a plus de patient.');
    notifyWithAction(message, {
      label: t('tasks.board.undo', 'Annuler'),
      // Calls `change` directly and not `take`, so that undoing doesn't bring up another notice.
      run: () => change({ kind: 'patient', patientId: before.id }),
    });
  }
  // `change` answers false instead of rejecting, so what is caught here comes from sending the
  // draft or from splitting the scan.
  const choose = (patientId: number | null) => void take(patientId).catch(notifyError);

  // `newCard` is the second child of the fragment in both returns below, so React keeps its state
  // when the task gets its patient while it is open.
  const [newCard, createCard] = useNewCard(section, choose);

  if (task.patient && !isChoosing)
    return (
      <>
        <KnownPatient {...section} patient={task.patient} onChange={() => setIsChoosing(true)} />
        {newCard}
      </>
    );
  // The search starts with the surname from the result only while the task has no patient; when
  // one is being changed, the field holds the present one instead.
  return (
    <>
      <div>
        {proposed.map((patientId) => (
          <ProposedPatient
            key={patientId}
            patientId={patientId}
            matricule={who?.matricule}
            onTake={() => choose(patientId)}
          />
        ))}
        {isChoosing || !who ? (
          <PatientPicker
            aria-label={t('tasks.board.patient', 'Patient')}
            autoFocus={isChoosing}
            initialSearch={task.patient ? undefined : who?.surname}
            value={task.patient?.id ?? null}
            onChange={choose}
          />
        ) : (
          <>
            <Text fw={600} c="var(--mantine-color-orange-text)">
              {displayName(who)}
            </Text>
            <Text size="sm" c="dimmed">
              {[
                t('tasks.board.patNotFound', 'Pas encore dans un dossier'),
                printedDay(birthDateFromMatricule(who.matricule)),
                formatMatricule(who.matricule),
              ]
                .filter(Boolean)
                .join(' · ')}
            </Text>
            <Group gap="sm" mt="xs">
              <CreatePatient {...section} create={(doctorCode) => createCard(who, doctorCode)} />
              <Button variant="subtle" onClick={() => setIsChoosing(true)}>
                {t('tasks.board.findPatient', 'Chercher')}
              </Button>
            </Group>
          </>
        )}
      </div>
      {newCard}
    </>
  );
}

/**
 * Offers one card, and warns if the number on the result belongs to somebody born on another day.
 * The warning doesn't block the button.
 */
function ProposedPatient({
  patientId,
  matricule,
  onTake,
}: {
  patientId: number;
  /** What the result gives as his. */
  matricule: string | undefined;
  onTake(): void;
}) {
  const { t } = useTranslation();
  const card = usePatient(patientId).data;
  // Nothing is shown until the card has loaded, nor if it can't be loaded.
  if (!card) return null;
  const born = birthDateOf(personOf(card));
  const holderBorn = birthDateFromMatricule(matricule);
  // Both dates must be known, so a result without a usable matricule gives no warning. If the card
  // is an infant's and the number an older person's, the text asks whether it is the mother's; in
  // other cases it only states the date.
  const isOthers = born && holderBorn && born !== holderBorn;
  const day = printedDay(holderBorn);
  return (
    <Alert color="blue" mb="xs">
      <Group justify="space-between">
        <Text>{[displayName(card), printedDay(card.birth_date)].filter(Boolean).join(' · ')}</Text>
        <Button size="compact-sm" onClick={onTake}>
          {t('tasks.board.linkPatient', 'C’est ce patient')}
        </Button>
      </Group>
      {isOthers && (
        <Text size="sm" mt="xs">
          {isInfant(born) && !isInfant(holderBorn)
            ? t(
                'tasks.board.mothersNumber',
                'Le résultat porte le matricule d’une personne née le {{day}} : sa mère ?',
                { day },
              )
            : t('tasks.board.othersNumber', 'Le résultat porte le matricule d’une personne née le {{day}}.', {
                day,
              })}
        </Text>
      )}
    </Alert>
  );
}

function KnownPatient({
  board,
  task,
  patient,
  onChange,
}: SectionProps & { patient: NonNullable<TaskDetail['patient']>; onChange(): void }) {
  const { t } = useTranslation();
  const openPatient = useOpenPatient();
  const openVisit = useOpenVisit();
  const handOver = useHandOver();
  // In the doctor's own account the click opens the visit linked to the task, and a context menu
  // offers a new tab. For another doctor the window is handed over with the patient alone, and
  // there is no such menu.
  const isOwn = useIsOwn(task);
  const { contextMenuFor, menu } = usePatientTabContextMenu();
  // The code stands in for the name if the board doesn't know the doctor.
  const d = board.doctorOf(task.doctorCode)?.doctorName ?? task.doctorCode;
  return (
    <Group justify="space-between" wrap="nowrap">
      <div>
        <Button
          variant="transparent"
          p={0}
          h="auto"
          size="compact-md"
          lh="sm"
          styles={{ label: { whiteSpace: 'normal', textAlign: 'start' } }}
          title={
            isOwn
              ? t('notificationsPage.goToPatient', 'Ouvrir le dossier')
              : t('tasks.board.inDossierOf', 'Ouvrir le dossier chez {{d}}', { d })
          }
          onClick={() =>
            isOwn
              ? void openVisit(patient.id, task.consultationId)
              : handOver(task.doctorCode, { patientId: patient.id })
          }
          onContextMenu={
            isOwn ? contextMenuFor(() => void openPatient(patient.id, { inNewTab: true })) : undefined
          }
        >
          {displayName(patient)}
        </Button>
        {menu}
        <Text size="sm" c="dimmed">
          {[printedDay(patient.birthDate), patient.phone, patient.email].filter(Boolean).join(' · ')}
        </Text>
      </div>
      <Button size="compact-sm" variant="subtle" flex="none" onClick={onChange}>
        {t('tasks.board.changePatient', 'Changer')}
      </Button>
    </Group>
  );
}
