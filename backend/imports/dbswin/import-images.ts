/*
 * Takes the images of a DBSWIN folder into a doctor's database. A scan lists the items, duplicates
 * and known ones are set aside, the disk is checked for room, and then every wanted image is read,
 * prepared and stored in a transaction of its own. Images with the same owner key share one Owner,
 * which carries the patient they were linked to, the count and the notes into one row of the run's
 * books. The report is filled beside the books: it goes back to the caller, while the books stay
 * in the database.
 */
import { randomUUID } from 'node:crypto';
import { basename, dirname, join } from 'node:path';
import { fullName } from '#shared/documents/people.ts';
import type { DoctorCode } from '../../core/data/doctor-code.ts';
import type { Database, DoctorData } from '../../core/database.ts';
import { inPieces } from '../../core/processes/work.ts';
import { Refusal, refuse } from '../../core/refusal.ts';
import { databaseOf } from '../../db/doctor-databases.ts';
import { heldUntil } from '../../db/hold-writes.ts';
import { hasDocuments, prepareDocument, setFilesBaseFolder } from '../../files/files.ts';
import {
  type DbswinItem,
  dbswinReader,
  type FiledImage,
  imageDocument,
  logImaging,
} from '../../imaging/imaging.ts';
import { getDeletedPatient } from '../../patients/patients.ts';
import { findShortDisks } from '../disk-space.ts';
import { journalled, prepareJournal } from '../journal/journal.ts';
import {
  addPerson,
  openRun,
  type PersonDetails,
  type Run,
  type RunNote,
  savePerson,
  saveRun,
} from '../run/books.ts';
import { alone, announceImport, type RunTools } from '../run/run.ts';
import { reasonToStop } from '../run/trouble.ts';
import { ownerKey } from './find-owners.ts';
import { tellApart } from './tell-apart.ts';

export interface ImageImport {
  folder: string;
  /** Leaves out the images that came before. */
  skipsKnown: boolean;
  /** By the owner's key: a patient's id, or "skip". Whoever isn't named is matched by himself. */
  decisions: Readonly<Record<string, number | 'skip'>>;
  /** For a doctor without any documents. */
  documentsDisk: string | null;
}

export interface ImageReport {
  /** Of the run, by which it can be undone. */
  id: string;
  /** Linked to a patient. The others wait among the incoming documents. */
  matched: number;
  unmatched: number;
  /**
   * Duplicates within the folder, known images where those are left out, images whose owner was
   * decided as "skip", and those that turned out to be here when they were to be stored.
   */
  skipped: number;
  /** Of the skipped ones, the files of which only the run itself found that their image is here. */
  here: string[];
  /**
   * The files that the scan couldn't read, and those that failed by themselves without ending the
   * run.
   */
  failed: { file: string; reason: string }[];
}

/**
 * Stores the images of a DBSWIN folder. Each is whole or not there, so that a run that was cut off is completed by the
 * next one.
 */
export const importImages = (
  doctor: DoctorCode,
  { folder, skipsKnown, decisions, documentsDisk }: ImageImport,
  { progress, signal }: Pick<RunTools, 'progress' | 'signal'>,
): Promise<ImageReport> => {
  const id = randomUUID();
  return alone(id, async () => {
    const reader = dbswinReader(signal);
    progress(null, 'counting');
    // The folder is scanned anew, so the run works with what lies there now, whatever an earlier
    // scan has shown.
    const { items, unreadable } = await reader.scan(folder, { report() {} });
    const { images, copies } = tellApart(databaseOf(doctor), items);
    // With 10 items of which 2 are copies and 3 of the other 8 are known, 5 are wanted and 5 count
    // as skipped. Only the 2 copies are listed under `here`.
    const wanted = images.filter(({ isKnown }) => !(skipsKnown && isKnown));
    // Comes before the run is opened, so a refusal for lack of room leaves no run in the books.
    await chooseDisk({ doctor, db: databaseOf(doctor) }, documentsDisk, wanted);
    const report: ImageReport = {
      ...{ id, matched: 0, unmatched: 0 },
      skipped: items.length - wanted.length,
      here: copies.map(placeOf),
      failed: [...unreadable],
    };
    const run = openRun(
      databaseOf(doctor),
      { key: id, source: 'dbswin', mode: 'add' },
      {
        notes: [
          ...unreadable.map(({ file, reason }) => unreadableNote(file, reason)),
          ...copies.map((copy) => hereNote(placeOf(copy))),
        ],
      },
    );
    // Entered as done before the first image is stored. Each image is complete by itself, so there
    // is no later step that would have to finish the run.
    saveRun(databaseOf(doctor), { ...run, state: 'done' });
    const owners = new Map<string, Owner>();
    try {
      await inPieces(() => prepareJournal(databaseOf(doctor)));
      for (const [index, item] of wanted.entries()) {
        // Looked at between two images. What was stored before stays.
        signal.throwIfAborted();
        progress(index / wanted.length, 'patients');
        const key = ownerKey(item);
        const decision = decisions[key];
        if (decision === 'skip') {
          report.skipped++;
          continue;
        }
        // The first image of a key gives the person's name; the later ones add to the same row.
        if (!owners.has(key)) owners.set(key, new Owner(run, key, item));
        const owner = owners.get(key)!;
        try {
          const arrival = await reader.read(item.path, item.key);
          await heldUntil(doctor);
          const here = { doctor, db: databaseOf(doctor) };
          // Without a decision `patientId` stays undefined. If patient 12 was decided on and has
          // since been merged into 30, the image goes to 30; a deleted card without a survivor
          // keeps 12.
          const document = imageDocument(here, 'dbswin', arrival, arrival.content as Uint8Array, {
            // Two cards may have been merged since the folder was looked at.
            patientId: decision && (getDeletedPatient(here.db, decision)?.survivorId ?? decision),
            isAgain: !skipsKnown,
          });
          const prepared = await prepareDocument(here, { ...document, isImport: true, batchId: run.id });
          try {
            // The insert runs inside the owner's transaction, so the image and the owner's row are
            // written together or not at all.
            const { patientId, isHere, note } = owner.write(here.db, () => prepared.insert());
            logImaging(`dbswin ${item.key}: ${note}`);
            if (isHere) {
              const file = placeOf(item);
              report.skipped++;
              report.here.push(file);
              owner.fail(here.db, hereNote(file));
            } else report[patientId === null ? 'unmatched' : 'matched']++;
          } finally {
            // Runs after a stored image, one that was already here and a failed transaction alike.
            await prepared.settle();
          }
        } catch (error) {
          // Decides whether the trouble concerns the whole run, such as a cancellation, or this
          // file alone. In the second case it is noted and the loop goes on.
          const reason = signal.aborted ? error : await reasonToStop(error, [folder]);
          if (reason) throw reason;
          const [file, { message }] = [basename(item.path), error as Error];
          report.failed.push({ file, reason: message });
          owner.fail(
            databaseOf(doctor),
            error instanceof Refusal ? { because: error.code, what: file } : unreadableNote(file, message),
          );
        }
      }
      return report;
    } finally {
      // Also after an error, as some images may have been stored by then.
      announceImport(doctor);
    }
  });
};

const unreadableNote = (file: string, reason: string): RunNote => ({
  because: 'unreadable',
  what: `${file} — ${reason}`,
});

/** Another folder may have a file of that name. */
const placeOf = ({ path }: DbswinItem): string => join(basename(dirname(path)), basename(path));

const hereNote = (file: string): RunNote => ({ because: 'already-here', what: file });

/**
 * Refuses with the first disk that is too short. The chosen disk becomes the base folder only
 * after that check, and only for a doctor without any documents.
 */
async function chooseDisk(here: DoctorData, documentsDisk: string | null, items: readonly DbswinItem[]) {
  const bytes = items.reduce((sum, item) => sum + item.bytes, 0);
  const [short] = await findShortDisks({ doctors: [here], documentsDisk }, [bytes]);
  if (short) refuse(short.code, short.detail);
  if (documentsDisk && !hasDocuments(here)) await setFilesBaseFolder(here, documentsDisk);
}

/** A person of the images, as the run's books have him. */
class Owner {
  readonly #run: Run;
  readonly #reference: string;
  readonly #name: string;
  readonly #details: PersonDetails = { counts: {}, known: 0, notes: [] };
  /**
   * The row in the books, undefined until the first image or note of this person needs one.
   */
  #id: number | undefined;
  #patientId: number | null = null;

  constructor(run: Run, reference: string, item: DbswinItem) {
    this.#run = run;
    this.#reference = reference;
    this.#name = fullName(item);
  }

  /** Runs the transaction that stores one of his images. */
  write<Filed extends FiledImage>(db: Database, insert: () => Filed): Filed {
    // Kept because `#add` may set the number of a row that a rollback then removes. Without
    // putting it back, later saves would go to a row that isn't there.
    const before = this.#id;
    try {
      return journalled(
        db,
        () => this.#add(db),
        () => {
          const filed = insert();
          // Returns before the count is raised; the caller then notes the image through `fail`.
          if (filed.isHere) return filed;
          this.#patientId = filed.patientId;
          this.#save(db, { scannedFiles: (this.#details.counts.scannedFiles ?? 0) + 1 });
          return filed;
        },
      );
    } catch (error) {
      // His row went with the transaction.
      this.#id = before;
      throw error;
    }
  }

  /**
   * Adds the row if there is none yet, so a person of whom no image could be stored still appears
   * in the books.
   */
  fail(db: Database, note: RunNote): void {
    this.#details.notes.push(note);
    this.#add(db);
    this.#save(db);
  }

  #add(db: Database): number {
    const [reference, name, details] = [this.#reference, this.#name, this.#details];
    this.#id ??= addPerson(db, this.#run, { reference, name, patientId: null, outcome: 'left', details });
    return this.#id;
  }

  #save(db: Database, counts = this.#details.counts): void {
    const patientId = this.#patientId;
    const isLinked = patientId !== null;
    // An unlinked person with stored images is "among-incoming", even if another of his files
    // failed. With none stored, the latest note gives the reason.
    const because = counts.scannedFiles ? 'among-incoming' : this.#details.notes.at(-1)?.because;
    const details = { ...this.#details, counts, ...(!isLinked && because && { because }) };
    savePerson(db, { id: this.#id!, patientId, outcome: isLinked ? 'added' : 'left', details });
    // Set after `savePerson`, so the old count stands if that throws.
    this.#details.counts = counts;
  }
}
