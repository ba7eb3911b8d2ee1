/** A category of documents, the same at every doctor of the practice. */
export interface FileLabel {
  id: number;
  name: string;
  /** The icon's name, as "IconHeart", or "" for none. */
  icon: string;
  color: string;
  sort_order: number;
}

/** The labels that every database starts with can be changed, but not removed. */
export const isBuiltInLabel = (id: number): boolean => id <= 3;

/** The history category of the files that carry a label. */
export const labelCategory = (id: number): string => `fileLabel:${id}`;
