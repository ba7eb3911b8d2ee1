import i18next from 'i18next';
import { fullName } from '#shared/documents/people.ts';
import type { PatientAggregateFixedData } from '#shared/records/aggregate.ts';
import type { Draft } from '#shared/records/consultations.ts';
import type { FixedDataType } from '#shared/records/fixed-data.ts';
import { connectionProblemOf } from '../../data/connection-problem.ts';
import { type InputOf, makeRequest, type Name, openDatabaseOf } from '../../data/operations.ts';
import type { Patient } from '../../patients/current-patient.ts';
import { askBeforeClose } from '../../ui/pages/unsaved.ts';
import { openFixedDataConflictsDialog, openFixedDataNotSavedDialog } from '../fixed-data/save-dialogs.tsx';
import { visitWriter } from './add-visit.ts';
import { type Texts, typeIdsOf } from './drafts.ts';
import { FixedTexts } from './fixed-texts.ts';
import { createQueue } from './queue.ts';
import { type BegunTimes, Visit } from './visit.ts';

/**
 * What is being typed in one patient's record. A store is bound to its doctor and patient for good and outlives the
 * page, so a late save can't land with anybody else.
 */
export class RecordStore {
  readonly visit: Visit;
  readonly fixed: FixedTexts;
  /** The prescribed course of treatment of which the visit is a session. */
  visitCourseId: number | null = null;
  /** Reads and writes run one at a time, so a read never brings back a text from before a write. */
  readonly #queue = createQueue();
  #patientName = '';
  #fixedDataTypes: FixedDataType[] = [];

  constructor(
    readonly doctor: string | undefined,
    readonly patientId: number,
  ) {
    const request = <Of extends Name>(name: Of, input: InputOf<Of>) => makeRequest(name, input, doctor);
    const common = { queue: this.#queue, isRetryable };
    const visits = visitWriter(doctor, patientId);
    // Drafts are still sent after the account is closed, when the workstation may have another server.
    const database = openDatabaseOf(doctor);
    this.visit = new Visit({
      ...common,
      place: `visit-drafts ${doctor} ${patientId}`,
      writeDraft: (typeId, text, base, attempt) =>
        request('update-auto-saving', {
          ...{ patientId, text, base, attempt, database },
          consultation_data_type_id: typeId,
        }),
      addConsultation: (texts, createdAt) => visits.add(texts, this.visitCourseId, createdAt),
    });
    visits.watch(this.visit);
    this.fixed = new FixedTexts({
      ...common,
      place: `fixed-drafts ${doctor} ${patientId}`,
      writeDraft: (typeId, text, base) =>
        request('update-fixed-data-draft', { patientId, typeId, text, base, database }),
      save: (data) => request('save-fixed-data-by-patient-id', { patientId, data }),
      resolve: (conflicts) =>
        openFixedDataConflictsDialog(
          this.#patientName,
          conflicts.map((conflict) => ({ ...conflict, name: this.#typeName(conflict.typeId) })),
        ),
    });
  }

  /** Reads the types, texts and drafts, and puts them into the fields. A part that failed changes nothing. */
  load(): Promise<PatientAggregateFixedData> {
    return this.#queue(async () => {
      const bundle = await makeRequest(
        'get-patient-aggregate-fixed-data',
        { patientId: this.patientId },
        this.doctor,
      );
      const { autoSavings, fixedData, failed } = bundle;
      this.#fixedDataTypes = bundle.fixedDataTypes;
      const drafts = textsBy('consultation_data_type_id', autoSavings);
      const readCard = () => makeRequest('get-patient', { id: this.patientId }, this.doctor);
      if (!failed.includes('autoSavings') && !(await this.visit.drafts.isWithoutCard(drafts, readCard)))
        this.visit.receive(drafts, begunTimes(autoSavings));
      if (!failed.includes('fixedData')) {
        this.fixed.receive(
          textsBy('fixed_data_type_id', fixedData),
          textsBy('fixed_data_type_id', autoSavings),
        );
      }
      return bundle;
    });
  }

  /**
   * Whether somebody is writing on the visit at another workstation: it has changed since it was read here. His unfinished
   * sentence must not be saved by habit.
   */
  async isWrittenElsewhere(): Promise<boolean> {
    const shown = this.visit.state.texts;
    await this.load().catch(() => {});
    const { texts } = this.visit.state;
    return (
      !this.visit.isEdited && typeIdsOf(shown, texts).some((id) => (shown[id] ?? '') !== (texts[id] ?? ''))
    );
  }

  /** Names the patient in dialogs, which may open after the page has moved on. */
  setPatient(patient: Patient): void {
    this.#patientName = fullName(patient);
  }

  /** Stores the drafts and saves the fixed data. */
  async flush(): Promise<void> {
    await Promise.all([this.visit.drafts.flush(), this.fixed.save()]);
    await this.fixed.drafts.flush();
  }

  /** Saves the fixed data, and asks the user if that fails. Returns false if the user stays in the record. */
  async saveFixedDataOrAsk({ canStay }: { canStay: boolean }): Promise<boolean> {
    try {
      await this.fixed.save();
      return true;
    } catch (error) {
      const fields = this.fixed.unsavedTypeIds.map((typeId) => ({
        typeId,
        name: this.#typeName(typeId),
        text: this.fixed.field(typeId).text,
      }));
      const retry = () => this.fixed.save();
      const outcome = await openFixedDataNotSavedDialog({
        patientName: this.#patientName,
        fields,
        error,
        retry,
        canStay,
      });
      if (outcome === 'discarded') this.fixed.discard();
      return outcome !== 'stayed';
    }
  }

  #typeName(typeId: number): string {
    return this.#fixedDataTypes.find(({ id }) => id === typeId)?.name ?? '';
  }
}

const stores = new Map<string, RecordStore>();

export function recordStoreOf(doctor: string | undefined, patientId: number): RecordStore {
  const key = `${doctor}:${patientId}`;
  const store = stores.get(key) ?? new RecordStore(doctor, patientId);
  stores.set(key, store);
  return store;
}

askBeforeClose(
  () =>
    [...stores.values()].some(({ visit }) => visit.drafts.state.error) &&
    i18next.t('recordBlocks.consultationData', 'Consultation'),
);

/** A lost connection comes back by itself; a refusal would only be repeated. */
export const isRetryable = (error: unknown): boolean =>
  ['server', 'backEnd'].includes(connectionProblemOf(error) ?? '');

const begunTimes = (drafts: readonly Draft[]): BegunTimes =>
  Object.fromEntries(
    drafts.flatMap(({ consultation_data_type_id: typeId, begun_at }) => (typeId ? [[typeId, begun_at]] : [])),
  );

function textsBy<Key extends keyof Draft>(
  key: Key,
  rows: readonly (Record<Key, number | null> & { text: string | null })[],
): Texts {
  return Object.fromEntries(rows.flatMap((row) => (row[key] ? [[row[key], row.text ?? '']] : [])));
}
