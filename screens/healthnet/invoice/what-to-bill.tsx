/*
 * Lets the user pick what an invoice covers: the sessions of one course, or services that the
 * patient pays himself. Nothing is shown until both the patient and the config have been answered.
 * The parent owns the choice: it comes in as `billed`, and each change goes back through
 * `onChange` as a full copy with only the changed fields replaced. The chosen course leads to the
 * memo form, and no course leads to the services form.
 */
import { Stack } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { CnsCodeLine } from '#shared/billing/act-line.ts';
import { printedDay } from '#shared/dates.ts';
import type { HealthNetConfig } from '#shared/healthnet/config.ts';
import { courseState } from '#shared/healthnet/course-state.ts';
import type { HealthNetPatientData, OrdonnanceRecord } from '#shared/healthnet/records.ts';
import { useAnswer } from '../../data/operations.ts';
import { SegmentedControl } from '../../ui/forms/segmented-control.tsx';
import { Answered } from '../../ui/pages/states.tsx';
import { useToday } from '../../ui/today.ts';
import type { InvoiceOptions } from '../modals.ts';
import { NewMemo } from './new-memo.tsx';
import { type ChosenServices, ServicesForm } from './services-form.tsx';

/** What the user has chosen so far. It outlives a look at the payment. */
export interface Billed {
  /** The course whose sessions are billed to the CNS. Null: services that the patient pays himself. */
  courseId?: number | null;
  /** Of the services. */
  day: string;
  /**
   * Kept beside `courseId`, so switching to a course and back doesn't lose the services already
   * chosen.
   */
  services: ChosenServices;
}

interface Props {
  patientId: number;
  options: InvoiceOptions;
  billed: Billed;
  onChange(billed: Billed): void;
  onInvoice(lines: CnsCodeLine[]): void;
  onClose(): void;
}

/**
 * Shares the control's values with the course ids. Those are numbers turned into strings, so this
 * word can't be mistaken for one.
 */
const SERVICES = 'services';

/** Offers each course with sessions to bill, and the services that the patient pays himself. */
export function WhatToBill(props: Props) {
  const patient = useAnswer('get-healthnet-patient', { patientId: props.patientId });
  const configured = useAnswer('get-healthnet-config', {});
  return (
    <Answered by={patient}>
      {(data) => (
        <Answered by={configured}>
          {({ config }) => <Choices {...props} data={data} config={config} />}
        </Answered>
      )}
    </Answered>
  );
}

interface ChoicesProps extends Omit<Props, 'patientId'> {
  data: HealthNetPatientData;
  config: HealthNetConfig;
}

/**
 * Works out which course is chosen and shows its form. NewMemo is keyed by the course id, so
 * picking another course starts it afresh. If `options` carries a day, the services form gets no
 * `onDay`.
 */
function Choices({ data, config, options, billed, onChange, onInvoice, onClose }: ChoicesProps) {
  const { t } = useTranslation();
  const today = useToday();
  const { isPrivate, day, onMemoCreated } = options;
  // A private invoice makes no course billable, so `first` is null and the services are shown.
  const isBillable = (course: OrdonnanceRecord) =>
    !isPrivate && courseState(course, today, config).billable.length > 0;
  // It stays, whatever is recorded or billed in another window meanwhile: the next click must not bill something else.
  const [first] = useState(() => data.ordonnances.find(isBillable)?.id ?? null);
  // The default replaces undefined only, not null. With course 7 as the first billable one, an
  // untouched choice gives 7, while a null set by picking the services stays null.
  const { courseId = first } = billed;
  // The chosen course stays in the list even when it has nothing left to bill, or it would vanish
  // from under the user.
  const courses = data.ordonnances.filter((course) => course.id === courseId || isBillable(course));
  // Undefined for a null `courseId` and for an id that isn't among the patient's courses. Both
  // lead to the services form.
  const course = courses.find(({ id }) => id === courseId);
  return (
    <Stack gap="lg">
      {courses.length > 0 && (
        <SegmentedControl
          aria-label={t('healthNet.invoice.what', 'À facturer')}
          data={[
            ...courses.map(({ id, date }) => ({
              value: String(id),
              label: t('healthNet.invoice.ofCourse', 'Ordonnance du {{date}}', { date: printedDay(date) }),
            })),
            { value: SERVICES, label: t('healthNet.invoice.services', 'Autres actes') },
          ]}
          value={course ? String(course.id) : SERVICES}
          onChange={(chosen) =>
            onChange({ ...billed, courseId: chosen === SERVICES ? null : Number(chosen) })
          }
        />
      )}
      {course ? (
        <NewMemo key={course.id} {...{ data, course, config, onClose }} onCreated={onMemoCreated} />
      ) : (
        <ServicesForm
          {...{ config, onInvoice }}
          courses={data.ordonnances}
          withActs={!isPrivate}
          day={billed.day}
          onDay={day ? undefined : (chosen) => onChange({ ...billed, day: chosen })}
          chosen={billed.services}
          onChoose={(services) => onChange({ ...billed, courseId: null, services })}
        />
      )}
    </Stack>
  );
}
