/*
 * Ends a course in one of three modes: all sessions given, only some given, or replaced by a new
 * prescription. The outer component renders nothing until the course is found, so the inner form
 * can derive its starting mode from it. The user chooses between replacement and whichever of the
 * other two modes fits the session count. The answer then decides which dialog follows.
 */
import { Radio, Stack } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import { fullName } from '#shared/documents/people.ts';
import { actSessionsOf, hasTitle } from '#shared/healthnet/course-state.ts';
import type { FinishMode, OrdonnanceRecord } from '#shared/healthnet/records.ts';
import { useAction } from '../../data/operations.ts';
import { DateField } from '../../ui/forms/date-field.tsx';
import { Form } from '../../ui/forms/form.tsx';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { useToday } from '../../ui/today.ts';
import { closeOrdonnanceModals, openHealthNetModal } from '../modals.ts';
import { useCourse } from '../use-course.ts';

interface Props {
  patientId: number;
  ordonnanceId: number;
  onClose(): void;
}

/** Ends a course, as it is noted on the prescription. */
export function FinishDialog({ patientId, ordonnanceId, onClose }: Props) {
  const { t } = useTranslation();
  const { course, patient } = useCourse(patientId, ordonnanceId);
  if (!course) return null;
  return (
    <Dialog
      size="form"
      title={t('healthNet.finish.title', 'Terminer le traitement de {{patient}}', {
        patient: patient ? fullName(patient) : '',
      })}
      onClose={onClose}
    >
      <Ending course={course} onClose={onClose} />
    </Dialog>
  );
}

function Ending({ course, onClose }: { course: OrdonnanceRecord; onClose(): void }) {
  const { t } = useTranslation();
  const today = printedDay(useToday());
  const done = actSessionsOf(course).length;
  const prescribed = course.actes.reduce((sum, { count }) => sum + count, 0);
  // Acts prescribed 8 and 2 times make 10, so 10 sessions count as complete and 9 don't. The first
  // test keeps a course with nothing prescribed from passing as 0 >= 0.
  const isAllDone = prescribed > 0 && done >= prescribed;
  // The initial value is read on the first render only, so this component must not mount before
  // the course is there.
  const [mode, setMode] = useState<FinishMode>(isAllDone ? 'all' : 'partial');
  // Survives a change of mode, but the submit sends it only with 'replaced' and null otherwise.
  const [date, setDate] = useState<string | null>(null);
  const finish = useAction('finish-healthnet-course', {
    onSuccess({ ordonnance, replacement }) {
      // A replacement, if the answer has one, is what opens next; otherwise it is the finished
      // prescription itself.
      const { id: ordonnanceId, patientId } = replacement ?? ordonnance;
      onClose();
      // Has to come before the openings below: without a replacement, the next dialog is for this
      // same id.
      closeOrdonnanceModals(course.id);
      openHealthNetModal('ordonnance', { patientId, ordonnanceId, tab: replacement ? 'ordonnance' : 'rap2' });
      // The title also opens, after the prescription, if a CNS course that has one ended with
      // sessions left over.
      if (!replacement && hasTitle(ordonnance) && ordonnance.source === 'cns' && mode === 'partial')
        openHealthNetModal('titre', { ordonnanceId, isAccepted: true });
    },
  });
  return (
    <Form
      submit={t('healthNet.finish.validate', 'Terminer')}
      onSubmit={() => finish.mutateAsync({ id: course.id, mode, date: mode === 'replaced' ? date : null })}
      onCancel={onClose}
    >
      <Radio.Group
        aria-label={t('healthNet.finish.how', 'Mention sur l’ordonnance')}
        value={mode}
        onChange={(chosen) => setMode(chosen as FinishMode)}
      >
        <Stack gap="md">
          {/* The mentions are those of the official form, so they aren't translated. */}
          {isAllDone ? (
            <Radio value="all" label={`PRESTATIONS DÉLIVRÉES le ${today}`} />
          ) : (
            <Radio
              value="partial"
              label={`Nombre de prestations accomplies : ${done} · date d’apposition : ${today}`}
            />
          )}
          <Radio value="replaced" label="ORDONNANCE ANNULÉE ET REMPLACÉE PAR ORDONNANCE" />
        </Stack>
      </Radio.Group>
      {mode === 'replaced' && (
        <DateField
          label={t('healthNet.finish.replacedOn', 'Date de la nouvelle ordonnance')}
          required
          means="last"
          value={date}
          onChange={setDate}
        />
      )}
    </Form>
  );
}
