import codecs from 'dcmjs-codecs';
import { serveProcess } from '../../core/process.ts';
import { readDbswinGroup } from '../dental/read-dbswin.ts';
import { readSidexisGroup } from '../dental/read-sidexis.ts';
import { readStudy } from '../studies/read-study.ts';
import type { GroupContent, ImageSource } from './arrival.ts';

await codecs.NativeCodecs.initializeAsync();

/** Each source reads its groups, and leaves out the images whose keys are known. */
const readers: Record<ImageSource, (folder: string, known: ReadonlySet<string>) => Promise<GroupContent>> = {
  dicom: readStudy,
  dbswin: readDbswinGroup,
  sidexis: readSidexisGroup,
};

export const readerTasks = serveProcess({
  read: (source: ImageSource, folder: string, known: ReadonlySet<string>) => readers[source](folder, known),
});
