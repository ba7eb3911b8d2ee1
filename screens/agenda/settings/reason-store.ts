import { type UseMutationResult, type UseQueryResult, useMutation } from '@tanstack/react-query';
import { use } from 'react';
import { useTranslation } from 'react-i18next';
import type { PracticeReason } from '#shared/agenda/practice.ts';
import type { AppointmentReason } from '#shared/agenda/reasons.ts';
import { notifyError, notifySuccess } from '../../data/notifications.ts';
import { makeRequest, useAnswer, WindowDoctor } from '../../data/operations.ts';
import type { RequestKey } from '../../data/request-key.ts';

export type ReasonFields = Omit<Required<AppointmentReason>, 'id' | 'persons'>;
type Saving<Input> = UseMutationResult<unknown, Error, Input>;

/** The reasons of a doctor, or of a practice, with what can be done to them. */
export interface ReasonStore {
  reasons: UseQueryResult<(AppointmentReason & Partial<PracticeReason>)[]>;
  /** Those who can offer a reason. */
  persons: UseQueryResult<{ id: number; name: string }[]>;
  /** `key` belongs to the form: the next one that opens creates another reason. */
  save: Saving<{ id: number | null; fields: ReasonFields; key: RequestKey }>;
  remove: Saving<number>;
  assign: Saving<{ id: number; personIds: number[] }>;
}

export function useDoctorReasons(): ReasonStore {
  const doctor = use(WindowDoctor);
  const persons = useAnswer('agenda-persons', {});
  const assign = (id: number, personIds: number[]) =>
    makeRequest('update-agenda-reason', { id, personIds }, doctor);
  return {
    reasons: useAnswer('agenda-reasons', {}),
    persons,
    ...useReasonWrites({
      add: (fields, key) =>
        key.create(
          fields,
          (key) => makeRequest('add-agenda-reason', fields, doctor, key),
          ({ id }) => makeRequest('update-agenda-reason', { id, ...fields }, doctor),
        ),
      update: (id, fields) => makeRequest('update-agenda-reason', { id, ...fields }, doctor),
      remove: (id) => makeRequest('delete-agenda-reason', { id }, doctor),
      assign,
      persons: persons.data,
    }),
  };
}

export function usePracticeReasons(practiceId: number): ReasonStore {
  const doctor = use(WindowDoctor);
  const staff = useAnswer('agenda-practice-staff', { practiceId });
  const persons = {
    ...staff,
    data: staff.data?.map(({ id, fullName }) => ({ id, name: fullName })),
  } as ReasonStore['persons'];
  const update = (id: number, fields: ReasonFields) =>
    makeRequest('update-practice-reason', { practiceId, id, ...fields }, doctor);
  return {
    reasons: useAnswer('practice-reasons', { practiceId }),
    persons,
    ...useReasonWrites({
      add: (fields, key) =>
        key.create(
          fields,
          (key) => makeRequest('add-practice-reason', { practiceId, ...fields }, doctor, key),
          ({ id }) => update(id, fields),
        ),
      update,
      remove: (id) => makeRequest('delete-practice-reason', { practiceId, id }, doctor),
      assign: (id, personIds) =>
        makeRequest('update-practice-reason-persons', { practiceId, id, personIds }, doctor),
      persons: persons.data,
    }),
  };
}

function useReasonWrites(calls: {
  add(fields: ReasonFields, key: RequestKey): Promise<{ id: number }>;
  update(id: number, fields: ReasonFields): Promise<unknown>;
  remove(id: number): Promise<unknown>;
  assign(id: number, personIds: number[]): Promise<unknown>;
  persons: { id: number }[] | undefined;
}): Pick<ReasonStore, 'save' | 'remove' | 'assign'> {
  const { t } = useTranslation();
  return {
    save: useMutation<unknown, Error, { id: number | null; fields: ReasonFields; key: RequestKey }>({
      async mutationFn({ id, fields, key }) {
        if (id !== null) return calls.update(id, fields);
        const added = await calls.add(fields, key);
        // Where there is no choice, the reason is offered at once.
        const [only, ...others] = calls.persons ?? [];
        if (only && !others.length) await calls.assign(added.id, [only.id]);
      },
      onError: notifyError,
      onSuccess: (_, { id }) =>
        notifySuccess(
          id === null
            ? t('doctorSettings.reasonCreated', 'Motif créé')
            : t('doctorSettings.reasonUpdated', 'Motif mis à jour'),
        ),
    }),
    remove: useMutation<unknown, Error, number>({
      mutationFn: calls.remove,
      onError: notifyError,
      onSuccess: () => notifySuccess(t('doctorSettings.reasonDeleted', 'Motif supprimé')),
    }),
    assign: useMutation<unknown, Error, { id: number; personIds: number[] }>({
      mutationFn: ({ id, personIds }) => calls.assign(id, personIds),
      onError: notifyError,
    }),
  };
}
