import { useRef, useState } from 'react';
import {
  type LayoutDraft,
  layoutDraftFromStored,
  layoutDraftToStored,
  layoutProblems,
} from '#shared/records/layout/draft.ts';
import { normalizePatientLayout, type PatientLayout } from '#shared/records/layout/layout.ts';
import { useRequest } from '../../../data/operations.ts';
import type { ShownConflict } from '../../../ui/edit/conflict-dialog.tsx';
import { useEdit } from '../../../ui/edit/use-edit.ts';
import { useAutosave } from '../../../ui/forms/autosave.ts';
import { useUnsaved } from '../../../ui/pages/unsaved.ts';

type Description = Pick<ShownConflict, 'name' | 'show'>;

/** The builder's draft. It is saved shortly after each change, unless it is incomplete. */
export function useLayoutDraft(stored: PatientLayout, describe: (field: string) => Description) {
  const request = useRequest();
  const save = useEdit('set-patient-layout', {
    loaded: { value: stored },
    describe,
    onChosen: ({ value }) => setDraft(layoutDraftFromStored(normalizePatientLayout(value) ?? stored)),
  });
  const [draft, setDraft] = useState(() => layoutDraftFromStored(stored));
  const lastComplete = useRef(stored);
  /** The layout that the page opened with, until the history has it. */
  const original = useRef<PatientLayout | null>(stored);
  const snapshot = (layout: PatientLayout) =>
    request('save-layout-history', { layoutJson: JSON.stringify(layout) });

  // Deleting asks no question, so the first save keeps the earlier layout in the history.
  const autosave = useAutosave(async (layout: PatientLayout) => {
    if (original.current) await snapshot(original.current);
    original.current = null;
    await save({ value: layout });
  });
  useUnsaved(layoutProblems(draft).length > 0 || autosave.failure !== null);

  function edit(changed: LayoutDraft): void {
    setDraft(changed);
    const layout = layoutDraftToStored(changed);
    if (!layout) return;
    lastComplete.current = layout;
    autosave.schedule(layout);
  }

  /** Rejects, and leaves the draft alone, when the present layout can't be added to the history. */
  async function replace(layout: PatientLayout): Promise<void> {
    await snapshot(lastComplete.current);
    if (original.current === lastComplete.current) original.current = null;
    edit(layoutDraftFromStored(layout));
  }

  return { draft, edit, replace, failure: autosave.failure };
}
