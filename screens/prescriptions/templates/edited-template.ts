import { Observable } from '../../data/observable.ts';

class EditedTemplate extends Observable<{ key: string | null }> {
  set(key: string | null): void {
    this.update({ key });
  }
}

/** The template whose dialog the templates column shows, such as one that was just created. */
export const editedTemplate = new EditedTemplate({ key: null });
