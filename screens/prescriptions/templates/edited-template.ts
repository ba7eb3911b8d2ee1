import { Observable } from '../../data/observable.ts';

class EditedTemplate extends Observable<{ key: string | null; isNew: boolean }> {
  /** A new template is removed again if its dialog is cancelled. */
  set(key: string | null, isNew = false): void {
    this.update({ key, isNew });
  }
}

/** The template whose dialog the templates column shows, such as one that was just created. */
export const editedTemplate = new EditedTemplate({ key: null, isNew: false });
