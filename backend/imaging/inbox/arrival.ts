import type { Sought } from '../../patients/patients.ts';
import type { StudyReport } from '../studies/report.ts';

/** The devices and programs from which images come, by the value stored in `files.source`. */
export const imageSources = ['dicom', 'dbswin', 'sidexis'] as const;
export type ImageSource = (typeof imageSources)[number];

/** A document made from the files of a group. */
export interface Arrival {
  /** What identifies its images at their source. They are remembered with the document. */
  keys: string[];
  /** The file's name, with its extension. */
  name: string;
  person: Sought;
  /** The document's date, as local time. The default is now. */
  takenAt?: string | null;
  /** Where the image lay on the imaging computer. */
  sourcePath?: string;
  content: Uint8Array | StudyReport;
}

/** Where the pictures of a report lie, in the group's folder, until it is stored. */
export const PICTURES = 'pictures';

/** What reading a group gave. */
export interface GroupContent {
  arrivals: Arrival[];
  /** Images that don't belong into a record, with the reason for the log. They are remembered, and not taken again. */
  refused?: { keys: string[]; reason: string }[];
  /** What couldn't be read: a name for the user, and the reason. The group is kept until somebody decides. */
  problems: GroupProblem[];
}

export interface GroupProblem {
  name: string;
  /** Whose image it is, if that could be read. */
  patient?: string;
  reason: string;
}

export interface ReadingProgress {
  /** Told before each image, which may hang or end the process, and once more with no name after the last one. */
  opens(image: string): Promise<void>;
}
