/*
 * Reads and writes appointment reasons behind one interface, ReasonStore, for a single doctor or
 * for a practice. Each of the two hooks pairs its queries with its own request names and hands
 * plain functions to useReasonWrites, which turns them into mutations with common notices. A save
 * carries the reason as it was when typing began, which chooses between update and creation, and a
 * request key that only a creation uses. After a creation, the loaded persons decide whether the
 * reason is assigned straight away.
 */
import { type UseMutationResult, type UseQueryResult, useMutation } from '@tanstack/react-query';
import { use } from 'react';
import { useTranslation } from 'react-i18next';
import type { PracticeReason } from '#shared/agenda/practice.ts';
import type { AppointmentReason } from '#shared/agenda/reasons.ts';
import { notifyError, notifySuccess } from '../../data/notifications.ts';
import { makeRequest, useAnswer, WindowDoctor } from '../../data/operations.ts';
import type { RequestKey } from '../../data/request-key.ts';
import { changedFields, useRecordEdits } from '../../ui/edit/use-record-edit.ts';
import { describeText } from '../fields/describe-text.ts';

/**
 * Required makes optional fields mandatory here, so a field added to AppointmentReason doesn't
 * compile until newReason gives it a default.
 */
export type ReasonFields = Omit<Required<AppointmentReason>, 'id' | 'persons'>;
type Saving<Input> = UseMutationResult<unknown, Error, Input>;

/**
 * What only a practice's reason has may be undefined, so that one type serves both stores.
 */
type Reason = AppointmentReason & Partial<PracticeReason>;

/**
 * Also the list of fields that can be edited: fieldsOfReason takes its keys from here. The empty
 * objects are handed out by reference, so a form must replace them and not change them in place.
 */
export const newReason: ReasonFields = {
  reasonName: {},
  durationMinutes: 30,
  color: null,
  isDefault: false,
  isPrivate: false,
  isAutoApprove: false,
  cancellationHoursBefore: null,
  descriptionMessage: {},
  isAttachmentRequired: false,
  attachmentRequirements: {},
  patientType: null,
  maxPatientsPerSlot: null,
};

/** What the form edits of a reason. */
export function fieldsOfReason(reason: Reason | null): ReasonFields {
  const known = Object.keys(newReason) as (keyof ReasonFields)[];
  // Null and undefined fall back to the default, but false and 0 are kept: a missing
  // durationMinutes becomes 30, a stored isDefault of false stays false.
  const values = known.map((field) => [field, reason?.[field] ?? newReason[field]]);
  return Object.fromEntries(values) as ReasonFields;
}

/** The reasons of a doctor, or of a practice, with what can be done to them. */
export interface ReasonStore {
  reasons: UseQueryResult<Reason[]>;
  /** Those who can offer a reason. */
  persons: UseQueryResult<{ id: number; name: string }[]>;
  /**
   * Creates a reason when `begun` is null, else updates that one.
   */
  save: Saving<SavedReason>;
  remove: Saving<number>;
  assign: Saving<{ id: number; personIds: number[] }>;
}

interface SavedReason {
  /** The reason as it was when its typing began, or null for a new one. */
  begun: Reason | null;
  /**
   * The full set of fields, also for an update; narrowing it is left to the store's `write`.
   */
  fields: ReasonFields;
  /** Belongs to the form: the next one that opens creates another reason. */
  key: RequestKey;
}

export function useDoctorReasons(): ReasonStore {
  const doctor = use(WindowDoctor);
  const persons = useAnswer('agenda-persons', {});
  // Shares its request with the edits, but sends only the persons, and no base because no begun
  // reason is at hand here.
  const assign = (id: number, personIds: number[]) =>
    makeRequest('update-agenda-reason', { id, personIds, base: null }, doctor);
  const describe = useDescription();
  const saveEdit = useRecordEdits('update-agenda-reason');
  return {
    reasons: useAnswer('agenda-reasons', {}),
    persons,
    ...useReasonWrites({
      // The key's `create` gets two ways to store the same fields: the first passes the key along,
      // the second needs the id of a reason that exists already.
      add: (fields, key) =>
        key.create(
          fields,
          (key) => makeRequest('add-agenda-reason', fields, doctor, key),
          ({ id }) => makeRequest('update-agenda-reason', { id, ...fields, base: null }, doctor),
        ),
      update: (record, fields) =>
        saveEdit(
          {
            ...{ record, describe },
            read: (reason: Reason) => fieldsOfReason(reason),
            // Passes on only what changedFields gives for the start and the new values. The id
            // comes last so that nothing can override it.
            write: (values, start) => ({ ...changedFields(values, start), id: record.id }),
          },
          fields,
        ),
      remove: (id) => makeRequest('delete-agenda-reason', { id }, doctor),
      assign,
      persons: persons.data,
    }),
  };
}

export function usePracticeReasons(practiceId: number): ReasonStore {
  const doctor = use(WindowDoctor);
  const staff = useAnswer('agenda-practice-staff', { practiceId });
  // Keeps the query's loading and error state and replaces only its data, with fullName renamed to
  // name. The data stays undefined until the staff is there. The cast is needed because the spread
  // no longer matches one of the query's typed states.
  const persons = {
    ...staff,
    data: staff.data?.map(({ id, fullName }) => ({ id, name: fullName })),
  } as ReasonStore['persons'];
  const describe = useDescription();
  const saveEdit = useRecordEdits('update-practice-reason');
  return {
    reasons: useAnswer('practice-reasons', { practiceId }),
    persons,
    ...useReasonWrites({
      add: (fields, key) =>
        key.create(
          fields,
          (key) => makeRequest('add-practice-reason', { practiceId, ...fields }, doctor, key),
          ({ id }) =>
            makeRequest('update-practice-reason', { practiceId, id, ...fields, base: null }, doctor),
        ),
      update: (record, fields) =>
        saveEdit(
          {
            ...{ record, describe },
            read: (reason: Reason) => fieldsOfReason(reason),
            // Sends all the values it is given, where the doctor's `write` first narrows them with
            // changedFields.
            write: (values) => ({ practiceId, id: record.id, ...values }),
          },
          fields,
        ),
      remove: (id) => makeRequest('delete-practice-reason', { practiceId, id }, doctor),
      // A practice has a separate request for this, while the doctor's store reuses its update.
      assign: (id, personIds) =>
        makeRequest('update-practice-reason-persons', { practiceId, id, personIds }, doctor),
      persons: persons.data,
    }),
  };
}

function useDescription() {
  const { t } = useTranslation();
  // The keys must match the field names of ReasonFields, as they are looked up by field.
  const names: Record<string, string> = {
    reasonName: t('doctorSettings.reasonName', 'Nom du motif'),
    durationMinutes: t('doctorSettings.durationMinutes', 'Durée (minutes)'),
    color: t('doctorSettings.color', 'Couleur'),
    isDefault: t('doctorSettings.isDefault', 'Par défaut'),
    isPrivate: t('doctorSettings.isPrivate', 'Privé'),
    isAutoApprove: t('doctorSettings.isAutoApprove', 'Approbation automatique'),
    cancellationHoursBefore: t('doctorSettings.cancellationHoursBefore', 'Heures avant annulation autorisée'),
    descriptionMessage: t('doctorSettings.patientMessage', 'Message au patient'),
    isAttachmentRequired: t('doctorSettings.isAttachmentRequired', 'Pièce jointe requise'),
    attachmentRequirements: t('doctorSettings.attachmentRequirements', 'Ce que le patient doit joindre'),
  };
  return (field: string) => describeText(field, names);
}

/**
 * The functions passed in only send. Notices live here, so both stores report in the same way.
 */
function useReasonWrites(calls: {
  add(fields: ReasonFields, key: RequestKey): Promise<{ id: number }>;
  update(begun: Reason, fields: ReasonFields): Promise<unknown>;
  remove(id: number): Promise<unknown>;
  assign(id: number, personIds: number[]): Promise<unknown>;
  /**
   * Undefined until the persons are loaded; a reason created then is assigned to nobody.
   */
  persons: { id: number }[] | undefined;
}): Pick<ReasonStore, 'save' | 'remove' | 'assign'> {
  const { t } = useTranslation();
  return {
    save: useMutation<unknown, Error, SavedReason>({
      // The assignment waits for the creation because it needs the new id. If it fails, the whole
      // save counts as failed, and another try with the same key goes through `add` again.
      async mutationFn({ begun, fields, key }) {
        if (begun) return calls.update(begun, fields);
        const added = await calls.add(fields, key);
        // Where there is no choice, the reason is offered at once.
        const [only, ...others] = calls.persons ?? [];
        // With persons [7], the reason goes to 7; with [7, 8] or none, the choice is left to the
        // user.
        if (only && !others.length) await calls.assign(added.id, [only.id]);
      },
      onError: notifyError,
      onSuccess: (_, { begun }) =>
        notifySuccess(
          begun
            ? t('doctorSettings.reasonUpdated', 'Motif mis à jour')
            : t('doctorSettings.reasonCreated', 'Motif créé'),
        ),
    }),
    remove: useMutation<unknown, Error, number>({
      mutationFn: calls.remove,
      onError: notifyError,
      onSuccess: () => notifySuccess(t('doctorSettings.reasonDeleted', 'Motif supprimé')),
    }),
    assign: useMutation<unknown, Error, { id: number; personIds: number[] }>({
      // Success passes without a notice here, unlike saving and removing.
      mutationFn: ({ id, personIds }) => calls.assign(id, personIds),
      onError: notifyError,
    }),
  };
}
