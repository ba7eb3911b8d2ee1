import { use } from 'react';
import type { AnalysisBlock } from '#shared/prescriptions/prescription.ts';
import type { MedicationBlock } from '#shared/records/chronic-lists.ts';
import { type Draft, prescriptionDraftTypes as draftTypes } from '#shared/records/consultations.ts';
import { rematchTextLines, type TextLine } from '#shared/records/text-lines.ts';
import { Observable } from '../../data/observable.ts';
import { makeRequest, WindowDoctor } from '../../data/operations.ts';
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
  readonly #queue = createQueue();

  constructor(
    readonly doctor: string | undefined,
    readonly patientId: number,
  ) {
    super({ tab: 'medications', ...emptyContent });
    this.drafts = new Drafts({
      queue: this.#queue,
      wanted: () => draftsOf(this.state),
      write: (prescription_type_id, text) =>
        makeRequest('update-auto-saving', { patientId, text, prescription_type_id }, doctor),
      isRetryable,
    });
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

  /** Reads the drafts, which another workstation may have written. What isn't stored yet stays as typed. */
  load(): Promise<void> {
    return this.#queue(async () => {
      const drafts = await makeRequest(
        'get-auto-savings-by-patient-id',
        { patientId: this.patientId },
        this.doctor,
      );
      const stored = textsOf(drafts);
      const typed = draftsOf(this.state);
      const isNews = (type: number) =>
        typed[type] === (this.drafts.state.stored[type] ?? '') && typed[type] !== (stored[type] ?? '');
      const wasEmpty = !Object.values(typed).some(Boolean) && !this.state.isLetter;
      if (isNews(draftTypes.text)) this.setText(stored[draftTypes.text] ?? '');
      if (isNews(draftTypes.textKind)) {
        const kind = stored[draftTypes.textKind];
        this.update({ isLetter: kind === 'letter', isAnalys: kind === 'analyses' });
      }
      if (isNews(draftTypes.medications)) this.update({ blocks: listOf(stored[draftTypes.medications]) });
      if (isNews(draftTypes.analyses)) this.update({ analyses: listOf(stored[draftTypes.analyses]) });
      // Ctrl+P prints the current tab, so that must be one that holds something.
      const filled = tabs.find((tab) => stored[draftTypes[tab]]);
      if (wasEmpty && filled) this.update({ tab: filled });
      this.drafts.setStored(stored);
    });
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
