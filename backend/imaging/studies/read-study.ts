import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import codecs from 'dcmjs-codecs';
import { localDay } from '#shared/dates.ts';
import { reportAlive } from '../../core/process.ts';
import { decodeDicomImage } from '../decoding/decode.ts';
import { fail } from '../decoding/undecodable.ts';
import { parseDicomFile } from '../dicom/read.ts';
import type { GroupContent, GroupProblem, ReadingProgress } from '../inbox/arrival.ts';
import { type StudyHeader, studyHeaderOf } from './header.ts';
import { toJpeg } from './jpeg.ts';
import { fileNamePrefixOf, studyReport } from './report.ts';

interface Instance {
  /** Its SOP Instance UID. */
  key: string;
  header: StudyHeader;
  /** The series and the number in it. */
  order: [series: number, number: number];
  jpegs: Uint8Array[];
  isIncomplete: boolean;
}

/** Makes one report of a study's images. Those that can't be read stay in the group, and the report says so. */
export async function readStudy(
  folder: string,
  known: ReadonlySet<string>,
  leftOut: ReadonlySet<string>,
  progress: ReadingProgress,
): Promise<GroupContent> {
  const instances: Instance[] = [];
  const problems: GroupProblem[] = [];
  const names = (await readdir(folder)).filter((name) => name.endsWith('.dcm')).sort();
  for (const name of names.filter((name) => !known.has(keyOf(name)))) {
    if (leftOut.has(name)) {
      problems.push({ name, reason: 'damaged' });
      continue;
    }
    await progress.opens(name);
    try {
      instances.push(await readInstance(keyOf(name), await readFile(join(folder, name))));
    } catch (error) {
      problems.push({ name, reason: (error as Error).message });
      await renewCodecs();
    }
  }
  await progress.opens('');
  const [first] = instances.sort(
    (one, other) => one.order[0] - other.order[0] || one.order[1] - other.order[1],
  );
  if (!first) return { arrivals: [], problems };
  const { header } = first;
  const isIncomplete = instances.some((instance) => instance.isIncomplete);
  const html = studyReport(
    header,
    instances.flatMap(({ jpegs }) => jpegs),
    { unread: problems.length, isIncomplete },
  );
  const name = `${fileNamePrefixOf(header.modality)} ${header.takenOn ?? localDay()}.pdf`;
  const keys = instances.map(({ key }) => key);
  return { arrivals: [{ keys, name, person: header.person, content: { html } }], problems };
}

const keyOf = (fileName: string) => fileName.slice(0, -'.dcm'.length);

/** A damaged image may have left them in a state in which they refuse all others. */
async function renewCodecs(): Promise<void> {
  codecs.NativeCodecs.release();
  await codecs.NativeCodecs.initializeAsync();
}

/** Of a loop, whatever can be read is shown. */
async function readInstance(key: string, bytes: Buffer): Promise<Instance> {
  const { dataSet } = parseDicomFile(bytes) ?? fail('notDicom');
  const number = (tag: string) => dataSet.intString(tag) ?? 0;
  const first = decodeDicomImage(bytes);
  const jpegs = [toJpeg(first)];
  let { isIncomplete } = first.header;
  for (let frame = 1; frame < first.header.frames; frame++) {
    reportAlive();
    try {
      jpegs.push(toJpeg(decodeDicomImage(bytes, frame)));
    } catch {
      isIncomplete = true;
      await renewCodecs();
    }
  }
  const order: Instance['order'] = [number('x00200011'), number('x00200013')];
  return { key, header: studyHeaderOf(dataSet), order, jpegs, isIncomplete };
}
