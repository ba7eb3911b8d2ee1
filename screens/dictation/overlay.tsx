/*
 * Ties a running recording to the rest of the application for as long as a doctor is signed in. It
 * passes the open patient tabs on to the dictation, announces patients who join, and makes sure
 * the recording is finished before the window or the account is left. The pill with the stop
 * button and the guard on closing are mounted only while there is a live conversation. The state
 * belongs to the dictation, the fills and the open patients; the components here read it and call
 * their methods.
 */
import { ActionIcon, UnstyledButton } from '@mantine/core';
import { IconAlertTriangleFilled, IconPlayerStopFilled } from '@tabler/icons-react';
import i18next from 'i18next';
import { use, useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { useLocation } from 'react-router';
import { fullName } from '#shared/documents/people.ts';
import { useSlice } from '../data/observable.ts';
import { fetchAnswer, WindowDoctor } from '../data/operations.ts';
import { useOpenPatient, usePatient } from '../patients/current-patient.ts';
import { RECORD_PATH, useOpenPatients, useOpenPatientsSlice } from '../patients/open/open-patients.ts';
import { useInstallation } from '../shell/context.ts';
import { useLeaveAccountGuard } from '../shell/leave.ts';
import { confirm } from '../ui/pages/confirm.tsx';
import { useLeaveGuard } from '../ui/pages/leave-page.ts';
import { notifyWithAction } from '../ui/pages/notify-with-action.tsx';
import { useSaveBeforeClose } from '../ui/pages/save-before-close.ts';
import { RecordedTime } from './column/recorded-time.tsx';
import type { Conversation, Dictation } from './engine/dictation.ts';
import { useDictation, useFills } from './engine/use-dictation.ts';
import classes from './overlay.module.css';

/** Keeps a recording in sight on other pages, and lets patients join it as their records open. */
export function DictationOverlay() {
  // The hooks that follow tabs and register guards live in the inner component, so without a
  // doctor none of them run.
  return useInstallation().doctor ? <OfAccount /> : null;
}

function OfAccount() {
  const dictation = useDictation();
  // Subscribes to the live conversation, so the pill and the close guard appear and vanish with
  // it.
  const live = useSlice(dictation, () => dictation.live);
  useJoiningPatients(dictation);
  // Waits until the live conversation is finished and does nothing when there is none. The id is
  // read when the callback runs, not when it is registered.
  useSaveBeforeClose(async () => void (dictation.live && (await dictation.finish(dictation.live.id))));
  useLeaveAccountGuard(async () => {
    // The question is asked only while recording. A live conversation that is not recording is
    // finished without one, and a refusal returns false before any function to finish it is handed
    // over.
    if (dictation.isRecording && !(await confirmEnd())) return false;
    // Afterwards the session could no longer be logged for this doctor.
    return () => dictation.live && dictation.finish(dictation.live.id);
  });
  return (
    live && (
      <>
        <CloseGuard dictation={dictation} />
        <DictationPill conversation={live} />
      </>
    )
  );
}

/**
 * Shared by the account guard and the close guard. It resolves to the doctor's answer, and uses
 * `i18next` directly because it runs outside rendering.
 */
const confirmEnd = () =>
  confirm({
    title: i18next.t('aiDictation.leaveTitle', 'Terminer la dictée en cours ?'),
    message: i18next.t('aiDictation.leaveText', 'Le microphone sera coupé. Le texte dicté reste.'),
    yes: i18next.t('aiDictation.leaveYes', 'Terminer la dictée'),
    no: i18next.t('aiDictation.leaveNo', 'Continuer à dicter'),
  });

/** Asks before the window closes, and only then. */
function CloseGuard({ dictation }: { dictation: Dictation }) {
  useLeaveGuard(async ({ isClosing, showWindow }) => {
    // Moving between pages passes freely, since the recording goes on there. A conversation that
    // is no longer recording doesn't hold up the window either.
    if (!isClosing || !dictation.isRecording) return true;
    showWindow();
    return confirmEnd();
  });
  return null;
}

function useJoiningPatients(dictation: Dictation): void {
  const fills = useFills();
  const patients = useOpenPatients();
  const doctor = use(WindowDoctor);
  // Set up again whenever one of its sources changes, for instance when another doctor's dictation
  // takes over.
  useEffect(() => {
    // What was asked for a patient is still written while the doctor sees the next one.
    patients.isHeld = (id) => !!dictation.live?.patients.includes(id) || fills.isFilling(id);
    // The tabs as of the last run. It starts empty with each new effect, so tabs that are already
    // open are handled as new ones.
    let before: readonly number[] = [];
    const follow = () => {
      const open = patients.state.tabs.map(({ patientId }) => patientId);
      // The store can notify for changes that leave the tabs alone, and those end here. The order
      // counts too: 4,7 and 7,4 are different.
      if (open.join() === before.join()) return;
      // Going from tabs 4 and 7 to 7 and 9 stops the fills of patient 4 and then reports 7 and 9
      // to the dictation.
      for (const id of before) if (!open.includes(id)) fills.stopPatient(id);
      before = open;
      // Read before `setOpenPatients`, whose result is the patients to announce. Read afterwards,
      // the list could already contain them, and a patient would be said to join himself.
      const others = dictation.live?.patients ?? [];
      for (const id of dictation.setOpenPatients(open)) void tellJoined(dictation, id, others, doctor);
    };
    // The first call takes in the tabs open at this moment; the subscription covers later changes,
    // and its return value ends it on cleanup.
    follow();
    return patients.subscribe(follow);
  }, [dictation, fills, patients, doctor]);
}

async function tellJoined(
  dictation: Dictation,
  patientId: number,
  others: readonly number[],
  doctor: string | undefined,
): Promise<void> {
  // `Promise.all` keeps the order of its input, so the first name is the patient who joined and
  // the rest are those already there.
  const [name, ...names] = await Promise.all(
    [patientId, ...others].map(async (id) => {
      // A card that can't be fetched becomes null and is shown as an ellipsis. Without the catch,
      // one failure would reject the whole group and the notice with its undo button would not
      // appear.
      const card = await fetchAnswer('get-patient', { id }, doctor).catch(() => null);
      return card ? fullName(card) : '…';
    }),
  );
  notifyWithAction(
    i18next.t('aiDictation.toast.joined', '{{name}} fait maintenant partie de la dictée de {{names}}.', {
      ...{ name, names: names.join(', ') },
    }),
    {
      label: i18next.t('aiDictation.toast.takeOut', 'Retirer'),
      run: () => dictation.takeOut(patientId),
      color: 'blue',
    },
  );
}

/** Shows on every page but the records of the recording's patients. */
function DictationPill({ conversation }: { conversation: Conversation }) {
  const { t } = useTranslation();
  const dictation = useDictation();
  const openPatient = useOpenPatient();
  const { pathname } = useLocation();
  // One open tab of a patient in the recording is enough, whether or not it is the one in front.
  // On another path the open tabs don't count.
  const isInSight = useOpenPatientsSlice(
    ({ state }) =>
      pathname === RECORD_PATH &&
      state.tabs.some(({ patientId }) => conversation.patients.includes(patientId)),
  );
  // While the pill is on screen, a variable on the root element gives the notices a different
  // start. The cleanup removes it when the pill hides or unmounts, so it can't stay behind.
  useEffect(() => {
    if (isInSight) return;
    const { style } = document.documentElement;
    style.setProperty('--notices-start', '24rem');
    return () => void style.removeProperty('--notices-start');
  }, [isInSight]);
  // Must come after the hooks above, which React needs to run in the same order on each render.
  if (isInSight) return null;
  // Used twice below, as tooltip and as the accessible name of a button that has only an icon. The
  // larger button beside it opens the record of the first patient in the conversation.
  const finish = t('aiDictation.column.finish', 'Terminer');
  return (
    <div className={classes.pill}>
      <UnstyledButton
        title={t('aiDictation.pill.openTitle', 'Ouvrir le dossier')}
        onClick={() => openPatient(conversation.patients[0]!)}
      >
        {conversation.status === 'error' ? (
          <IconAlertTriangleFilled size={14} className={classes.warning} />
        ) : (
          <span className={classes.dot} />
        )}
        <RecordedTime conversation={conversation} />
        <span>{t('aiDictation.pill.label', 'Dictée')}</span>
        {' · '}
        <b>
          {conversation.patients.map((id, index) => (
            <span key={id}>
              {index > 0 && ', '}
              <PatientName patientId={id} />
            </span>
          ))}
        </b>
      </UnstyledButton>
      <ActionIcon
        size="sm"
        title={finish}
        aria-label={finish}
        onClick={() => void dictation.finish(conversation.id)}
      >
        <IconPlayerStopFilled size={14} />
      </ActionIcon>
    </div>
  );
}

/**
 * A component of its own because hooks can't be called in a loop: each patient in the pill gets a
 * separate `usePatient`. An ellipsis stands in until the data is there.
 */
function PatientName({ patientId }: { patientId: number }) {
  const { data: patient } = usePatient(patientId);
  return patient ? fullName(patient) : '…';
}
