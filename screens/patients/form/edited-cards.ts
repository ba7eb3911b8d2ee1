import { useEffect } from 'react';
import { Observable, useSlice } from '../../data/observable.ts';

/** The cards whose forms are open in this window. If somebody deletes one, its page stays for as long as its form. */
class EditedCards extends Observable<{ ids: readonly number[] }> {
  add(id: number): () => void {
    this.update({ ids: [...this.state.ids, id] });
    return () => this.update({ ids: this.state.ids.toSpliced(this.state.ids.indexOf(id), 1) });
  }
}
const edited = new EditedCards({ ids: [] });

/** Called by an open form. */
export function useMarkAsEdited(patientId: number): void {
  useEffect(() => edited.add(patientId), [patientId]);
}

/** Whether a card that is gone is still being edited. It only redraws the page of such a card. */
export const useIsStillEdited = (patientId: number | null, isGone: boolean): boolean =>
  useSlice(edited, ({ ids }) => isGone && patientId !== null && ids.includes(patientId));
