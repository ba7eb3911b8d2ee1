import { Observable, useSlice } from '../../data/observable.ts';

interface Draft {
  text: string;
  files: File[];
}
const empty: Draft = { text: '', files: [] };

/** The comments that are being written, by task. They last as long as the window. */
class CommentDrafts extends Observable<{ byTask: Readonly<Record<string, Draft>> }> {
  constructor() {
    super({ byTask: {} });
  }

  of(uuid: string): Draft {
    return this.state.byTask[uuid] ?? empty;
  }

  write(uuid: string, draft: Partial<Draft>): void {
    this.update({ byTask: { ...this.state.byTask, [uuid]: { ...this.of(uuid), ...draft } } });
  }

  /** What was typed while the comment was on its way stays. */
  sent(uuid: string, sent: Draft): void {
    const { text, files } = this.of(uuid);
    this.write(uuid, {
      text: text.startsWith(sent.text) ? text.slice(sent.text.length).trimStart() : text,
      files: files.filter((file) => !sent.files.includes(file)),
    });
  }
}

export const commentDrafts = new CommentDrafts();
export const useCommentDraft = (uuid: string): Draft =>
  useSlice(commentDrafts, ({ byTask }) => byTask[uuid] ?? empty);
