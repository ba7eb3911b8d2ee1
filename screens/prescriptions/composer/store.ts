import { use } from 'react';
import type { AnalysisBlock } from '#shared/prescriptions/prescription.ts';
import type { MedicationBlock } from '#shared/records/chronic-lists.ts';
import { type Draft, prescriptionDraftTypes as draftTypes } from '#shared/records/consultations.ts';
import { mergeDraft } from '#shared/records/merge-draft.ts';
import { rematchTextLines, type TextLine } from '#shared/records/text-lines.ts';
import { Observable } from '../../data/observable.ts';
import { type AnswerOf, type InputOf, makeRequest, type Name, WindowDoctor } from '../../data/operations.ts';
import { RequestKey } from '../../data/request-key.ts';
import { Drafts, type Texts } from '../../record/store/drafts.ts';
import { createQueue } from '../../record/store/queue.ts';
import { isRetryable } from '../../record/store/record-store.ts';
import { askBeforeClose } from '../../ui/unsaved.ts';

/** `tmp` marks the line that is being typed, which is the last one. */
export type EditedBlock = MedicationBlock & { tmp?: boolean };

const tabs = ['medications', 'text', 'analyses'] as const;

export interface ComposerState {
  tab: (typeof tabs)[number];
  textLines: readonly TextLine[];
  /** The text is a lab request, printed on the practice's own sheet. */
  isAnalys: boolean;
  /** The text is a letter, or is about to be one. */
  isLetter: boolean;
  blocks: readonly EditedBlock[];
  analyses: readonly AnalysisBlock[];
}

export const emptyContent = { textLines: [], isAnalys: false, isLetter: false, blocks: [], analyses: [] };

/** The prescriptions that are being written for one patient. It outlives the page, and stores itself as drafts. */
export class Composer extends Observable<ComposerState> {
  readonly drafts: Drafts;
  readonly #keys: Record<ComposerState['tab'], RequestKey>;
  readonly #queue = createQueue();

  constructor(
    readonly doctor: string | undefined,
    readonly patientId: number,
  ) {
    super({ tab: 'medications', ...emptyContent });
    this.drafts = new Drafts({
      queue: this.#queue,
      wanted: () => draftsOf(this.state),
      write: (type, text, base) =>
        makeRequest(
          'update-auto-saving',
          // The kind of a text is one word, which can't be merged.
          {
            patientId,
            text,
            base: type === draftTypes.textKind ? undefined : base,
            prescription_type_id: type,
          },
          doctor,
        ),
      take: (type, text) => this.#take(type, text),
      isRetryable,
    });
    const keyOf = (tab: string) => new RequestKey(`prescription ${tab} ${doctor} ${patientId}`);
    this.#keys = { medications: keyOf('medications'), text: keyOf('text'), analyses: keyOf('analyses') };
  }

  /**
   * `useCreate` for what the current tab holds. Like the draft, the idempotency key outlives the print step and a reload,
   * until the editor is emptied: what is written next is another prescription.
   */
  create<Of extends Name>(
    name: Of,
    input: InputOf<Of>,
    onStored: (answer: AnswerOf<Of>) => Promise<unknown>,
  ): Promise<AnswerOf<Of>> {
    const send = (key: string) => makeRequest(name, input, this.doctor, key);
    return this.#keys[this.state.tab].create(input, send, onStored);
  }

  protected override update(changes: Partial<ComposerState>): void {
    const { blocks, textLines, analyses } = this.state;
    super.update(changes);
    if (blocks.length && !this.state.blocks.length) this.#keys.medications.drop();
    if (textLines.length && !this.state.textLines.length) this.#keys.text.drop();
    if (analyses.length && !this.state.analyses.length) this.#keys.analyses.drop();
  }

  get text(): string {
    return textOf(this.state);
  }

  set(changes: Partial<ComposerState>): void {
    this.update(changes);
    if (!this.text) this.update({ isAnalys: false });
    this.drafts.schedule();
  }

  setText(text: string): void {
    this.set({ textLines: text ? rematchTextLines(this.state.textLines, text.split('\n')) : [] });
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
      const typed = draftsOf(this.state);
      const start = this.drafts.state.stored;
      const wasEmpty = !Object.values(typed).some(Boolean) && !this.state.isLetter;
      this.drafts.setStored(found);
      for (const type of Object.values(draftTypes)) {
        const [before = '', stored = '', mine = ''] = [start[type], found[type], typed[type]];
        const isWord = type === draftTypes.textKind;
        const merged = isWord && mine !== before ? mine : mergeDraft(before, stored, mine);
        if (merged !== mine) this.#take(type, merged);
        if (merged !== stored) this.drafts.schedule();
      }
      // Ctrl+P prints the current tab, so that must be one that holds something.
      const filled = tabs.find((tab) => found[draftTypes[tab]]);
      if (wasEmpty && filled) this.update({ tab: filled });
      return drafts;
    });
  }

  /** Puts a draft into its editor. */
  #take(type: number, text: string): void {
    if (type === draftTypes.text) this.setText(text);
    if (type === draftTypes.textKind)
      this.update({ isLetter: text === 'letter', isAnalys: text === 'analyses' });
    if (type === draftTypes.medications) this.update({ blocks: listOf(text) });
    if (type === draftTypes.analyses) this.update({ analyses: listOf(text) });
  }
}

export const textOf = ({ textLines }: Pick<ComposerState, 'textLines'>): string =>
  textLines.map(({ line_text }) => line_text).join('\n');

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

function listOf<Item>(json: string | undefined): Item[] {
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

askBeforeClose(() => [...composers.values()].some(({ drafts }) => drafts.state.error));
