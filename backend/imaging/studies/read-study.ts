import { mkdirSync, rmSync } from 'node:fs';
import { readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import codecs from 'dcmjs-codecs';
import { localDay } from '#shared/dates.ts';
import { groupsOf } from '#shared/group-by.ts';
import { reportAlive } from '../../core/processes/process.ts';
import { decodeDicomImage } from '../decoding/decode.ts';
import { fail } from '../decoding/undecodable.ts';
import { parseDicomFile } from '../dicom/read.ts';
import {
  type Arrival,
  type GroupContent,
  type GroupProblem,
  PICTURES,
  type ReadingProgress,
} from '../inbox/arrival.ts';
import { dicomKey } from '../inbox/keys.ts';
import { type StudyHeader, studyHeaderOf } from './header.ts';
import { toJpeg } from './jpeg.ts';
import { inParts } from './parts.ts';
import { fileNamePrefixOf, patientNameIn, type StudyReport } from './report.ts';

interface Instance {
  key: string;
  header: StudyHeader;
  /** The series and the number in it. */
  order: [series: number, number: number];
  pictures: StudyReport['pictures'];
  isIncomplete: boolean;
}

/** Makes a report of a study's images. Those that can't be read stay in the group, and the report says so. */
export async function readStudy(
  folder: string,
  known: ReadonlySet<string>,
  leftOut: ReadonlySet<string>,
  progress: ReadingProgress,
): Promise<GroupContent> {
  const pictures = join(folder, PICTURES);
  rmSync(pictures, { recursive: true, force: true });
  mkdirSync(pictures);
  const instances: Instance[] = [];
  const problems: GroupProblem[] = [];
  const names = (await readdir(folder)).filter((name) => name.endsWith('.dcm')).sort();
  for (const name of names.filter((name) => !known.has(idOf(name)))) {
    if (leftOut.has(name)) {
      problems.push({ name, reason: 'damaged' });
      continue;
    }
    await progress.opens(name);
    let header: StudyHeader | undefined;
    try {
      const bytes = await readFile(join(folder, name));
      const { dataSet } = parseDicomFile(bytes) ?? fail('notDicom');
      header = studyHeaderOf(dataSet);
      const key = dicomKey(idOf(name), header.person);
      if (known.has(key)) continue;
      const number = (tag: string) => dataSet.intString(tag) ?? 0;
      const order: Instance['order'] = [number('x00200011'), number('x00200013')];
      instances.push({
        key,
        header,
        order,
        ...(await drawFrames(idOf(name), bytes, pictures)),
      });
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOSPC') {
        // No fault of the image.
        await progress.opens('');
        throw error;
      }
      problems.push({ name, patient: header && patientNameIn(header), reason: (error as Error).message });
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

/** A larger document takes long to open, and printing it more memory than there may be. */
const MOST_REPORT_BYTES = 256 * 1024 ** 2;

/** A study with very many images becomes several documents. */
const inReports = (instances: readonly Instance[]) =>
  inParts(instances, MOST_REPORT_BYTES, ({ pictures }) => pictures.reduce((sum, { size }) => sum + size, 0));

function reportOf(instances: readonly Instance[], unread: number): Arrival {
  const { header } = instances[0]!;
  return {
    keys: instances.map(({ key }) => key),
    name: `${fileNamePrefixOf(header.modality)} ${header.takenOn ?? localDay()}.pdf`,
    person: header.person,
    content: {
      study: header,
      pictures: instances.flatMap(({ pictures }) => pictures),
      unread,
      isIncomplete: instances.some(({ isIncomplete }) => isIncomplete),
    },
  };
}

/** The SOP Instance UID. */
const idOf = (fileName: string) => fileName.slice(0, -'.dcm'.length);

/** A damaged image may have left them in a state in which they refuse all others. */
async function renewCodecs(): Promise<void> {
  codecs.NativeCodecs.release();
  await codecs.NativeCodecs.initializeAsync();
}

/** Of a loop, whatever can be read is shown. Its frames go to the disk: a long one has more than the memory holds. */
async function drawFrames(
  id: string,
  bytes: Buffer,
  folder: string,
): Promise<Pick<Instance, 'pictures' | 'isIncomplete'>> {
  const pictures: Instance['pictures'] = [];
  const keep = async (jpeg: Uint8Array) => {
    const path = join(folder, `${id}_${pictures.length}.jpg`);
    await writeFile(path, jpeg);
    pictures.push({ path, size: jpeg.length });
  };
  const first = decodeDicomImage(bytes);
  await keep(toJpeg(first));
  let { isIncomplete } = first.header;
  for (let frame = 1; frame < first.header.frames; frame++) {
    reportAlive();
    let jpeg: Uint8Array;
    try {
      jpeg = toJpeg(decodeDicomImage(bytes, frame));
    } catch {
      isIncomplete = true;
      await renewCodecs();
      continue;
    }
    await keep(jpeg);
  }
  return { pictures, isIncomplete };
}
