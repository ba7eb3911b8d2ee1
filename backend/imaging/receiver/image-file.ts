import {
  closeSync,
  fsyncSync,
  mkdirSync,
  openSync,
  readSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { Writable } from 'node:stream';
import { flushFolder } from '../../core/files/files.ts';
import { parseDicomFile } from '../dicom/read.ts';
import { fileHeader } from '../dicom/write.ts';

export interface SentImage {
  sopClass: string;
  sopInstance: string;
  transferSyntax: string;
}

/** An image that is being received. Its bytes go to disk as they come, because a loop may have hundreds of megabytes. */
export class ImageFile extends Writable {
  #handle: number | undefined;
  #failure: unknown;

  constructor(
    readonly path: string,
    readonly image: SentImage,
  ) {
    super();
    const meta = {
      '00020002 UI': image.sopClass,
      '00020003 UI': image.sopInstance,
      '00020010 UI': image.transferSyntax,
    };
    try {
      this.#handle = openSync(path, 'wx+', 0o600);
      writeFileSync(this.#handle, fileHeader(meta));
    } catch (error) {
      this.#failure = error;
    }
  }

  /** After a failure the rest is read and thrown away: only a complete transfer gets an answer. */
  override _write(chunk: Buffer, _: string, done: () => void): void {
    try {
      if (!this.#failure) writeFileSync(this.#handle!, chunk);
    } catch (error) {
      this.#failure = error;
    }
    done();
  }

  /** Moves the flushed file into its study's folder, and returns the study. Throws if it isn't safely stored. */
  store(root: string): string {
    try {
      if (this.#failure) throw this.#failure;
      const study = studyOf(this.#handle!);
      if (!isUid(study) || !isUid(this.image.sopInstance)) throw new Error('the image lacks its identifiers');
      fsyncSync(this.#handle!);
      this.#close();
      moveInto(join(root, `${study}.tmp`), `${this.image.sopInstance}.dcm`, this.path);
      return study;
    } catch (error) {
      this.discard();
      throw error;
    }
  }

  /** Removes the piece of a transfer that was cut off. A stored image is elsewhere by then. */
  discard(): void {
    this.#close();
    rmSync(this.path, { force: true });
  }

  #close(): void {
    if (this.#handle !== undefined) closeSync(this.#handle);
    this.#handle = undefined;
  }
}

const isUid = (text: string | undefined): text is string => /^\d[\d.]{0,63}$/.test(text ?? '');

/** The identifiers stand before the pixels. */
const HEAD_BYTES = 2 ** 20;

function studyOf(handle: number): string | undefined {
  const head = Buffer.alloc(HEAD_BYTES);
  const length = readSync(handle, head, 0, HEAD_BYTES, 0);
  return parseDicomFile(head.subarray(0, length))?.dataSet.string('x0020000d');
}

/** The back end may take the folder away at any moment, when the study counts as complete. A new one then begins. */
function moveInto(folder: string, name: string, path: string): void {
  for (;;) {
    const isNew = mkdirSync(folder, { recursive: true }) !== undefined;
    let handle: number | undefined;
    try {
      // Opened before, so that it can be flushed wherever it is by then. Windows doesn't open folders.
      if (process.platform !== 'win32') handle = openSync(folder, 'r');
      renameSync(path, join(folder, name));
      if (handle !== undefined) fsyncSync(handle);
      if (isNew) flushFolder(dirname(folder));
      return;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
    } finally {
      if (handle !== undefined) closeSync(handle);
    }
  }
}
