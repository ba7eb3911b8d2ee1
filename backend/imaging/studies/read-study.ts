import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import codecs from 'dcmjs-codecs';
import { localDay } from '#shared/dates.ts';
import { groupsOf } from '#shared/group-by.ts';
import { reportAlive } from '../../core/process.ts';
import { decodeDicomImage } from '../decoding/decode.ts';
import { fail } from '../decoding/undecodable.ts';
import { parseDicomFile } from '../dicom/read.ts';
import type { Arrival, GroupContent, GroupProblem, ReadingProgress } from '../inbox/arrival.ts';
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

/** Makes a report of a study's images. Those that can't be read stay in the group, and the report says so. */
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
  instances.sort((one, other) => one.order[0] - other.order[0] || one.order[1] - other.order[1]);
  // Some devices go on with the last study when the next patient comes.
  const byPerson = groupsOf(instances, ({ header }) => JSON.stringify(header.person));
  const reports = byPerson.flatMap(inReports);
  return { arrivals: reports.map((images) => reportOf(images, problems.length)), problems };
}

/** Printing a larger page takes the back end more memory than it gets. */
const MOST_REPORT_BYTES = 32 * 1024 ** 2;

const sizeOf = (jpegs: readonly Uint8Array[]) => jpegs.reduce((sum, { length }) => sum + length, 0);

/** A study with many images becomes several documents. */
function inReports(instances: readonly Instance[]): Instance[][] {
  const reports: Instance[][] = [];
  let size = Number.POSITIVE_INFINITY;
  for (const instance of instances) {
    const own = sizeOf(instance.jpegs);
    if (size + own > MOST_REPORT_BYTES) {
      reports.push([]);
      size = 0;
    }
    reports.at(-1)!.push(instance);
    size += own;
  }
  return reports;
}

function reportOf(instances: readonly Instance[], unread: number): Arrival {
  const { header } = instances[0]!;
  const jpegs = instances.flatMap((instance) => instance.jpegs);
  const isIncomplete = instances.some((instance) => instance.isIncomplete);
  return {
    keys: instances.map(({ key }) => key),
    name: `${fileNamePrefixOf(header.modality)} ${header.takenOn ?? localDay()}.pdf`,
    person: header.person,
    content: { html: studyReport(header, jpegs, { unread, isIncomplete }) },
  };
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
    if (sizeOf(jpegs) > MOST_REPORT_BYTES) fail('tooLarge');
  }
  const order: Instance['order'] = [number('x00200011'), number('x00200013')];
  return { key, header: studyHeaderOf(dataSet), order, jpegs, isIncomplete };
}
