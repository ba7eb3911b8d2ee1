import i18next from 'i18next';
import { use } from 'react';
import { localDay } from '#shared/dates.ts';
import { type AnalysisBlock, namedBlocks } from '#shared/prescriptions/prescription.ts';
import type { MedicationBlock } from '#shared/records/chronic-lists.ts';
import { type Draft, prescriptionDraftTypes as draftTypes } from '#shared/records/consultations.ts';
import { mergeDraft } from '#shared/records/merge-draft.ts';
import { rematchTextLines, type TextLine } from '#shared/records/text-lines.ts';
import { Observable } from '../../data/observable.ts';
import {
  type AnswerOf,
  type InputOf,
  makeRequest,
  openDatabaseOf,
  WindowDoctor,
} from '../../data/operations.ts';
import { RequestKey } from '../../data/request-key.ts';
import { Drafts, type Texts } from '../../record/store/drafts.ts';
import { createQueue } from '../../record/store/queue.ts';
import { isRetryable } from '../../record/store/record-store.ts';
import { askBeforeClose } from '../../ui/pages/unsaved.ts';

/** `tmp` marks the line that is being typed, which is the last one. */
export type EditedBlock = MedicationBlock & {
  tmp?: boolean;
  /** Somebody went on from its name to its instructions. */
  isNamed?: boolean;
  /** The products that a dictated medicine can be. */
  aiAlternatives?: readonly MedicationBlock[];
  /** The instructions are those that the product proposes. */
  isProposed?: boolean;
  /** The product before the line was renamed, or the name that had instructions, with these. */
  former?: MedicationBlock & { isProposed?: boolean };
};

const tabs = ['medications', 'text', 'analyses'] as const;
type Tab = (typeof tabs)[number];

export interface ComposerState {
  tab: Tab;
  textLines: readonly TextLine[];
  /** The text is a lab request, printed on the practice's own sheet. */
  isAnalys: boolean;
  /** The text is a letter, or is about to be one. */
  isLetter: boolean;
  blocks: readonly EditedBlock[];
  analyses: readonly AnalysisBlock[];
  /** What was typed to add an analysis. It is none yet, so it isn't printed. */
  newAnalysis: string;
}

type Written = Pick<Draft, 'prescription_type_id' | 'text' | 'begun_at'>;

/** Creates a prescription once, or updates the one that has been stored. Returns its id. */
export type StorePrescription = <Of extends 'add-medications-list' | 'add-text' | 'add-analyses'>(
  storedId: number | null,
  name: Of,
  input: InputOf<Of>,
  update: (id: number) => Promise<unknown>,
) => Promise<number>;

export const emptyContent = {
  textLines: [],
  isAnalys: false,
  isLetter: false,
  blocks: [],
  analyses: [],
  newAnalysis: '',
};

/** The prescriptions that are being written for one patient. It outlives the page, and stores itself as drafts. */
export class Composer extends Observable<ComposerState> {
  readonly drafts: Drafts;
  /**
   * The idempotency key of what each tab holds. It outlives the print step, until the tab is emptied or its draft has
   * changed elsewhere: then the prescription was stored, or is another one.
   */
  readonly #keys = { medications: new RequestKey(), text: new RequestKey(), analyses: new RequestKey() };
  /** The drafts that went along with the attempts under a key whose answers were lost. */
  readonly #sent = new WeakMap<RequestKey, Texts>();
  readonly #queue = createQueue();
  /** Something was typed or ticked since the record was opened in this window. */
  #isEdited = false;
  /** It was begun before today. */
  #isForgotten = false;
  /** The drafts that stood here when the record was opened. Null until they are read. */
  #atOpening: readonly Written[] | null = [];
  /** What this window still held then. Until the drafts are read, as after an outage, nobody knows when it was begun. */
  #heldAtOpening: readonly Written[] = [];

  constructor(
    readonly doctor: string | undefined,
    readonly patientId: number,
  ) {
    super({ tab: 'medications', ...emptyContent });
    const database = openDatabaseOf(doctor);
    this.drafts = new Drafts({
      queue: this.#queue,
      place: `prescription-drafts ${doctor} ${patientId}`,
      wanted: () => draftsOf(this.state),
      write: (type, text, base, attempt) =>
        makeRequest(
          'update-auto-saving',
          // The kind of a text is one word, which can't be merged.
          {
            patientId,
            text,
            base: type === draftTypes.textKind ? undefined : base,
            attempt,
            database,
            prescription_type_id: type,
          },
          doctor,
        ),
      take: (type, text) => this.#take(type, text),
      isRetryable,
    });
    const { kept } = this.drafts;
    for (const [type, text] of Object.entries(kept)) this.#take(Number(type), text);
    const filled = tabs.find((tab) => kept[draftTypes[tab]]);
    if (filled) this.update({ tab: filled });
  }

  protected override update(changes: Partial<ComposerState>): void {
    const before = draftsOf(this.state);
    super.update(changes);
    const now = draftsOf(this.state);
    for (const tab of tabs)
      if (before[draftTypes[tab]] && !now[draftTypes[tab]]) this.#keys[tab] = new RequestKey();
    if (!this.isWritten) this.#isEdited = false;
  }

  get isWritten(): boolean {
    const { blocks, analyses } = this.state;
    return Boolean(this.text.trim() || namedBlocks(blocks).length || analyses.length);
  }

  get isToBeFinished(): boolean {
    return this.#isEdited || this.#isForgotten;
  }

  get atOpening(): readonly Written[] {
    return this.#atOpening ?? this.#heldAtOpening;
  }

  /** The record was opened, and its drafts are read next. */
  open(): void {
    this.#isEdited = false;
    this.#atOpening = null;
    this.#heldAtOpening = Object.entries(draftsOf(this.state)).map(([type, text]) => ({
      prescription_type_id: Number(type),
      text,
      begun_at: null,
    }));
  }

  /** The user has decided on what stood here when the record was opened. */
  keepAll(): void {
    this.#atOpening = [];
  }

  /** Another object for each prescription that the tab holds. */
  keyOf(tab: Tab): object {
    return this.#keys[tab];
  }

  get text(): string {
    return textOf(this.state);
  }

  set(changes: Partial<ComposerState>): void {
    if (changes.blocks || changes.textLines || changes.analyses) this.#isEdited = true;
    this.#put(changes);
  }

  #put(changes: Partial<ComposerState>): void {
    this.update(changes);
    if (!this.text) this.update({ isAnalys: false });
    this.drafts.schedule();
  }

  setText(text: string): void {
    this.set({ textLines: this.#linesOf(text) });
  }

  #linesOf(text: string): TextLine[] {
    return text ? rematchTextLines(this.state.textLines, text.split('\n')) : [];
  }

  /**
   * Reads the drafts, which another workstation may have written on, or printed. What isn't stored yet stays as typed.
   * Returns the drafts.
   */
  load(): Promise<Draft[]> {
    return this.#queue(async () => {
      const drafts = await makeRequest(
        'get-auto-savings-by-patient-id',
        { patientId: this.patientId },
        this.doctor,
      );
      const found = textsOf(drafts);
      const readCard = () => makeRequest('get-patient', { id: this.patientId }, this.doctor);
      if (await this.drafts.isWithoutCard(found, readCard)) return drafts;
      this.#atOpening ??= drafts;
      this.#isForgotten = drafts.some(
        ({ prescription_type_id: type, begun_at }) => type && begun_at && begun_at < localDay(),
      );
      const wasEmpty = !Object.values(draftsOf(this.state)).some(Boolean) && !this.state.isLetter;
      for (const [type, text] of Object.entries(this.drafts.receive(found))) this.#take(Number(type), text);
      // Ctrl+P prints the current tab, so that must be one that holds something.
      const filled = tabs.find((tab) => found[draftTypes[tab]]);
      this.update(wasEmpty && filled ? { tab: filled } : {});
      return drafts;
    });
  }

  /**
   * For a print step: notes what is written now, and returns what stores a prescription made of the given tabs, its own
   * first. The back end deletes their drafts in the same transaction. What was typed since, here or elsewhere, stays.
   */
  issuer(): (from: readonly Tab[]) => StorePrescription {
    const written = draftsOf(this.state);
    const keys = { ...this.#keys };
    return (from) => async (storedId, name, input, update) => {
      if (storedId) {
        await update(storedId);
        return storedId;
      }
      const types = from.flatMap((tab) => [
        draftTypes[tab],
        ...(tab === 'text' ? [draftTypes.textKind] : []),
      ]);
      const drafts = Object.fromEntries(types.map((type) => [type, written[type] ?? '']));
      return this.#queue(async () => {
        // The back end compares the stored drafts with the written ones.
        await this.drafts.writeNow();
        const body = { ...input, drafts };
        const send = (key: string) => makeRequest(name, body, this.doctor, key);
        const [tab = 'text'] = from;
        const key = keys[tab];
        const sent = this.#sent.get(key);
        this.#sent.set(key, { ...sent, ...drafts });
        const { id } = await key.create<AnswerOf<typeof name>>(body, send, async (stored) => {
          await update(stored.id);
          this.#putBack(Object.entries({ ...sent }).filter(([type]) => !(type in drafts)));
        });
        this.#sent.delete(key);
        const typed = draftsOf(this.state);
        for (const type of types) this.#take(type, mergeDraft(drafts[type] ?? '', typed[type] ?? '', ''));
        this.drafts.schedule();
        return id;
      });
    };
  }

  /** An earlier attempt was stored with these drafts, such as an attached text. The prescription no longer holds them. */
  #putBack(drafts: readonly [type: string, text: string][]): void {
    for (const [type, text] of drafts) {
      if (!text) continue;
      const typed = draftsOf(this.state)[Number(type)] ?? '';
      this.drafts.setStored({ ...this.drafts.state.stored, [type]: '' });
      this.#take(Number(type), mergeDraft('', typed, text));
    }
  }

  /** Puts a draft that has changed elsewhere into its editor. */
  #take(type: number, text: string): void {
    const tab = tabs.find((tab) => draftTypes[tab] === type);
    if (tab) this.#keys[tab] = new RequestKey();
    if (type === draftTypes.text) this.#put({ textLines: this.#linesOf(text) });
    if (type === draftTypes.textKind)
      this.update({ isLetter: text === 'letter', isAnalys: text === 'analyses' });
    if (type === draftTypes.medications) this.update({ blocks: listOf(text) });
    if (type === draftTypes.analyses) this.update({ analyses: listOf(text) });
  }
}

export const textOf = ({ textLines }: Pick<ComposerState, 'textLines'>): string =>
  textLines.map(({ line_text }) => line_text).join('\n');

/** A text that was ticked with a renewed treatment belongs to it; one that was typed may be meant for a letter. */
export const isTextAttached = ({ isLetter, isAnalys, textLines }: ComposerState): boolean =>
  !isLetter && !isAnalys && textLines.every(({ line_id }) => line_id);

const draftsOf = (state: ComposerState): Texts => ({
  [draftTypes.text]: textOf(state).trim() && textOf(state),
  [draftTypes.textKind]:
    textOf(state).trim() && (state.isLetter ? 'letter' : state.isAnalys ? 'analyses' : ''),
  [draftTypes.medications]: state.blocks.length ? JSON.stringify(state.blocks) : '',
  [draftTypes.analyses]: state.analyses.length ? JSON.stringify(state.analyses) : '',
});

const textsOf = (drafts: readonly Draft[]): Texts =>
  Object.fromEntries(
    drafts.flatMap(({ prescription_type_id: type, text }) => (type ? [[type, text ?? '']] : [])),
  );

/** A stored draft of medicines or analyses. */
export function listOf<Item>(json: string | undefined): Item[] {
  try {
    return JSON.parse(json || '[]').filter(Boolean);
  } catch {
    return [];
  }
}

const composers = new Map<string, Composer>();

export function composerOf(doctor: string | undefined, patientId: number): Composer {
  const key = `${doctor}:${patientId}`;
  const composer = composers.get(key) ?? new Composer(doctor, patientId);
  composers.set(key, composer);
  return composer;
}

/** Read it with `useSlice`. */
export const useComposer = (patientId: number): Composer => composerOf(use(WindowDoctor), patientId);

askBeforeClose(
  () =>
    [...composers.values()].some(({ drafts }) => drafts.state.error) &&
    i18next.t('composer.prescription', 'Ordonnance'),
);
