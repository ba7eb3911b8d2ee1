/*
 * Draws the parts of a course that lists and cards show: its plan, a note on its status, the
 * sessions held, a note on what is left to bill, and the button for the next step. Apart from the
 * plan, they pass the course, today's date and the loaded config to courseState and choose their
 * words from its answer, so they agree with each other for the same course. The button sends the
 * prescription directly when it is complete, and otherwise opens the dialog where the step is
 * done.
 */
import { Button, Text } from '@mantine/core';
import { IconSend } from '@tabler/icons-react';
import { useTranslation } from 'react-i18next';
import { daysBetween, printedDay } from '#shared/dates.ts';
import type { HealthNetConfig } from '#shared/healthnet/config.ts';
import { type CourseStep, courseState } from '#shared/healthnet/course-state.ts';
import type { OrdonnanceRecord } from '#shared/healthnet/records.ts';
import { validateCnsOrdonnance } from '#shared/healthnet/validation.ts';
import { useAction, useAnswer } from '../../data/operations.ts';
import { type Text as ScreenText, text } from '../../data/text.ts';
import { useToday } from '../../ui/today.ts';
import { useHealthNetModal } from '../modals.ts';
import { deadlineText, isUrgent } from '../prescription/prescription-texts.ts';

/* A course in a few words, wherever courses are listed. Nothing is drawn until the profession's rules are loaded. */

const useConfig = (): HealthNetConfig | undefined => useAnswer('get-healthnet-config', {}).data?.config;

/** The kind of treatment, or its acts when they aren't the usual ones, and what it treats. */
export function PlanSummary({ course, isShort }: { course: OrdonnanceRecord; isShort?: boolean }) {
  const { t } = useTranslation();
  const config = useConfig();
  const { actes, type, pathologies, accident } = course;
  // A course without acts gets the dash too, since there is no plan to name.
  if (!config || !actes.length) return '—';
  // The order of the acts doesn't matter, but codes and counts must match. With an initial plan of
  // A × 1 and B × 5, the acts B × 5 and A × 1 are usual, while A × 1 and B × 4 are not. Comparing
  // the lengths is what rules out an extra act, which the search alone would not notice.
  const isUsual =
    actes.length === config.initialPlan.length &&
    config.initialPlan.every(({ code, count }) =>
      actes.some((act) => act.code === code && act.count === count),
    );
  // TP is named by its type whatever its acts are, TI only with the usual acts. In the other cases
  // the acts are listed, as in "A × 1, B × 4".
  const plan =
    type === 'TP'
      ? t('healthNet.type.TP', 'Prolongement')
      : type === 'TI' && isUsual
        ? t('healthNet.type.TI', 'Traitement initial')
        : actes.map(({ code, count }) => `${code} × ${count}`).join(', ');
  // A pathology without a label in the config appears as its bare code. Empty parts are dropped
  // before joining, so no separator is left hanging.
  const treats = [
    pathologies.map((code) => config.labels.pathologies[code] ?? code).join(', '),
    accident && t('healthNet.ordonnance.accident', 'Accident'),
  ]
    .filter(Boolean)
    .join(' · ');
  // The short form has room for the plan alone; what it treats moves to the tooltip.
  if (isShort) return <span title={treats}>{plan}</span>;
  return (
    <>
      <Text fw={600}>{plan}</Text>
      <Text size="sm" c="dimmed">
        {treats}
      </Text>
    </>
  );
}

/**
 * Days before the end of a title from which its date is shown: 14 days left gives a note, 15 gives
 * none.
 */
const NEAR_END = 14;

/** What to know about a course today: a deadline, the CNS's reason, the end of its title. */
export function StatusNote({ course }: { course: OrdonnanceRecord }) {
  // The hooks must stay above the first return, because React needs them called in the same order
  // on each render, with or without a config.
  const { t } = useTranslation();
  const config = useConfig();
  const today = useToday();
  if (!config) return null;
  const { status, reply, invalidation } = course;
  const state = courseState(course, today, config);
  // Just the first anomaly is quoted; the reason is undefined when there is no reply or its list
  // is empty.
  const reason = reply?.anomalies[0]?.motif;
  if (status === 'draft' || status === 'tosend')
    return <Note color={isUrgent(state) ? 'red' : undefined}>{deadlineText(state)}</Note>;
  // The reason and the deadline can each be missing, and the separator appears only between two
  // that exist.
  if (status === 'ko')
    return <Note color="red">{[reason, deadlineText(state)].filter(Boolean).join(' · ')}</Note>;
  if (status === 'sus') return <Note>{reason}</Note>;
  if (status === 'ok' && reply?.validTo) {
    // Zero on the last day of the title, which therefore still reads as valid until that date; the
    // red note starts the day after, at -1.
    const daysLeft = daysBetween(today, reply.validTo);
    const date = printedDay(reply.validTo);
    if (daysLeft < 0)
      return <Note color="red">{t('healthNet.course.expiredOn', 'Titre expiré le {{date}}', { date })}</Note>;
    if (daysLeft <= NEAR_END)
      return <Note color="yellow">{t('healthNet.course.until', 'Jusqu’au {{date}}', { date })}</Note>;
    // An authorised course with plenty of time left ends here and doesn't go on to the
    // invalidation below.
    return null;
  }
  // Reached by the statuses not handled above, and by an ok course whose reply has no end date.
  if (!invalidation) return null;
  return (
    <Note>
      {invalidation.mode === 'replaced'
        ? t('healthNet.course.replaced', 'Remplacée')
        : invalidation.mode === 'all'
          ? t('healthNet.course.allHeld', 'Toutes les séances tenues')
          : t('healthNet.course.partlyHeld', 'Arrêtée avant la fin')}
    </Note>
  );
}

function Note({ color, children }: { color?: 'red' | 'yellow'; children?: string | null }) {
  // Callers may pass a missing reason or text without checking it first; no empty element is
  // drawn.
  if (!children) return null;
  return (
    <Text
      span
      size="sm"
      me="sm"
      c={color ? `var(--mantine-color-${color}-light-color)` : 'dimmed'}
      title={children}
    >
      {children}
    </Text>
  );
}

/** "3 / 6": the sessions held, of those that the CNS has allowed. */
export function SessionsCount({ course }: { course: OrdonnanceRecord }) {
  const config = useConfig();
  const today = useToday();
  if (!config) return null;
  const { done, allowed, isAuthorised, toPatient } = courseState(course, today, config);
  // A closed course shows a dash unless sessions remain to be charged to the patient. Otherwise
  // the dash needs three things: no session held, no authorisation, and a refusal or nothing
  // allowed. So a refused course with 0 of 6 gives a dash, but one with 2 of 6 still shows "2 /
  // 6".
  const isEmpty =
    (course.status === 'closed' && !toPatient.length) ||
    (!done && !isAuthorised && (course.status === 'ko' || !allowed));
  return isEmpty ? '—' : `${done} / ${allowed}`;
}

/** What is still to be done about the sessions held. On a card the button beside it says the rest. */
export function SessionsNote({ course, isOnCard }: { course: OrdonnanceRecord; isOnCard?: boolean }) {
  const { t } = useTranslation();
  const config = useConfig();
  const today = useToday();
  if (!config) return null;
  const { done, isAuthorised, toPatient, billable } = courseState(course, today, config);
  // Comes before the test for a card, so this warning is shown there too, and it hides the notes
  // below.
  if (toPatient.length)
    return <Note color="red">{t('healthNet.sessions.toPatient', 'À facturer au patient')}</Note>;
  if (isOnCard) return null;
  if (billable.length) {
    const count = billable.length;
    return (
      <Note color="yellow">{t('healthNet.sessions.toBillShort', '{{count}} à facturer', { count })}</Note>
    );
  }
  // Sessions were held but the title is still missing. If either condition fails the result is
  // false, and nothing is drawn.
  return (
    !isAuthorised &&
    done > 0 && <Note color="yellow">{t('healthNet.sessions.waitingTitle', 'Attend le titre')}</Note>
  );
}

/**
 * The Record type makes the compiler ask for a label here as soon as CourseStep gains a step.
 */
const steps: Record<CourseStep, ScreenText> = {
  send: text('healthNet.primary.send', 'Envoyer'),
  title: text('healthNet.primary.title', 'Saisir le titre'),
  refusal: text('healthNet.primary.refusal', 'Voir le refus'),
  finish: text('healthNet.primary.finish', 'Terminer'),
  memo: text('healthNet.primary.memo', 'Facturer'),
};

/** Takes the next step of a course, or opens what it needs first. */
export function NextStepButton({ course, matricule }: { course: OrdonnanceRecord; matricule: string }) {
  const { t } = useTranslation();
  const config = useConfig();
  const today = useToday();
  const openModal = useHealthNetModal();
  const send = useAction('send-healthnet-ordonnance');
  // Undefined while the config loads, so the button stays away until the step is known.
  const step = config && courseState(course, today, config).nextStep;
  if (!step) return null;
  const { id, patientId } = course;
  const go = () => {
    // The validation answers with an object of problems by key; no keys means that the
    // prescription can go. It runs at the click, on the course as last rendered.
    const isReady = !Object.keys(validateCnsOrdonnance(course, matricule, today, config)).length;
    // An incomplete prescription is not sent but falls through to the last line, which opens it
    // for completion.
    if (step === 'send' && isReady) return send.mutate({ id });
    if (step === 'finish') return openModal('finish', { patientId, ordonnanceId: id });
    if (step === 'memo') return openModal('invoice', { patientId, ordonnanceId: id });
    // What is left here is refusal, which leads to the CNS's reply, and title or an incomplete
    // send, which lead to the prescription itself.
    const tab = step === 'refusal' ? 'reponse' : 'ordonnance';
    openModal('ordonnance', { patientId, ordonnanceId: id, tab });
  };
  // Mantine disables a loading button, so a second click can't send the prescription again while
  // the first request is running.
  return (
    <Button
      size="xs"
      variant="light"
      leftSection={step === 'send' && <IconSend size={14} />}
      loading={send.isPending}
      onClick={go}
    >
      {t(steps[step].key, steps[step].french)}
    </Button>
  );
}
