/*
 * Serves a single task, which picks the reader by the image source and hands it the remaining
 * arguments unchanged.
 */
import codecs from 'dcmjs-codecs';
import { serveProcess } from '../../core/processes/process.ts';
import { readDbswinGroup } from '../dental/read-dbswin.ts';
import { readSidexisGroup } from '../dental/read-sidexis.ts';
import { readStudy } from '../studies/read-study.ts';
import type { GroupContent, ImageSource, ReadingProgress } from './arrival.ts';

// Awaited at the top level, so that the codecs are ready before the task is served and a study can
// be read.
await codecs.NativeCodecs.initializeAsync();

type Reader = (
  folder: string,
  known: ReadonlySet<string>,
  leftOut: ReadonlySet<string>,
  progress: ReadingProgress,
) => Promise<GroupContent>;

/** Each source reads its groups, and leaves out the images whose keys are known. */
const readers: Record<ImageSource, Reader> = {
  dicom: readStudy,
  dbswin: readDbswinGroup,
  sidexis: readSidexisGroup,
};

export const readerTasks = serveProcess({
  read: (source: ImageSource, ...input: Parameters<Reader>) => readers[source](...input),
});
