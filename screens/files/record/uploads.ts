import { Observable, useSlice } from '../../data/observable.ts';
import { upload } from '../../data/operations.ts';
import { askBeforeFilesAreLost } from '../../ui/pages/unsaved.ts';

export interface UploadTarget {
  doctor: string | undefined;
  patientId: number;
}

export interface Upload extends UploadTarget {
  key: number;
  file: File;
  /** The share that has been sent, from 0 to 1. */
  progress: number;
  error?: Error;
}

interface Listeners {
  onFailed(failed: Upload): void;
  /** Called when the last of the files is done, with the ids of those that were stored. */
  onStored(fileIds: number[]): void;
}

/** The running and the failed uploads. They outlive the page, so leaving a record loses none. */
class Uploads extends Observable<{ all: readonly Upload[] }> {
  add(added: readonly Upload[]): void {
    this.update({ all: [...this.state.all, ...added] });
  }

  change({ key }: Upload, changes: Partial<Upload>): void {
    this.update({ all: this.state.all.map((each) => (each.key === key ? { ...each, ...changes } : each)) });
  }

  remove({ key }: Upload): void {
    this.update({ all: this.state.all.filter((each) => each.key !== key) });
  }
}

const uploads = new Uploads({ all: [] });
let lastKey = 0;

askBeforeFilesAreLost(() => uploads.state.all.flatMap(({ file, error }) => (error ? [] : file.name)));

/** Stores files with a patient, one after the other. One that fails doesn't hold back the rest. */
export async function uploadFiles(target: UploadTarget, files: readonly File[], listeners: Listeners) {
  const { doctor, patientId } = target;
  const added = files.map((file) => ({ doctor, patientId, file, key: ++lastKey, progress: 0 }));
  uploads.add(added);
  const stored: number[] = [];
  for (const one of added) {
    try {
      const input = { patientId, fileName: one.file.name, source: 'upload' } as const;
      const onProgress = (progress: number) => uploads.change(one, { progress });
      stored.push((await upload('upload-patient-file', input, one.file, { doctor, onProgress })).id);
      dismissUpload(one);
    } catch (error) {
      uploads.change(one, { error: error as Error });
      listeners.onFailed({ ...one, error: error as Error });
    }
  }
  listeners.onStored(stored);
}

export const dismissUpload = (upload: Upload): void => uploads.remove(upload);

export const useUploads = ({ doctor, patientId }: UploadTarget): Upload[] =>
  useSlice(uploads, ({ all }) => all).filter(
    (each) => each.doctor === doctor && each.patientId === patientId,
  );
