import type { ComponentType } from 'react';

export interface DocumentViewer {
  /** The extensions that it shows, in lower case and without the dot. */
  types: readonly string[];
  /** Tells formats that share an extension apart, by the text at the start of the file. */
  matches?(start: string, type: string): boolean;
  load(): Promise<ComponentType<ViewerProps>>;
}

/** A viewer is mounted afresh for each document. Its buttons go into `ViewerActions`. */
export interface ViewerProps {
  blob: Blob;
  name: string;
  /** The patient with whom the document is filed. */
  patientId: number | null;
  /** Replaces the viewer with the failure. Use an `ExplainedError` to say what is wrong with the file. */
  onUnreadable(error: Error): void;
}
