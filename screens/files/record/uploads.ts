import { useSyncExternalStore } from 'react';
import { upload } from '../../data/operations.ts';
import { askBeforeClose } from '../../ui/unsaved.ts';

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
let uploads: readonly Upload[] = [];
let lastKey = 0;
const subscribers = new Set<() => void>();

askBeforeClose(() => uploads.some(({ error }) => !error));

/** Stores files with a patient, one after the other. One that fails doesn't hold back the rest. */
export async function uploadFiles(target: UploadTarget, files: readonly File[], listeners: Listeners) {
  const { doctor, patientId } = target;
  const added = files.map((file) => ({ doctor, patientId, file, key: ++lastKey, progress: 0 }));
  publish([...uploads, ...added]);
  const stored: number[] = [];
  for (const one of added) {
    const update = (changes: Partial<Upload>) =>
      publish(uploads.map((each) => (each.key === one.key ? { ...each, ...changes } : each)));
    try {
      const input = { patientId, fileName: one.file.name, source: 'upload' } as const;
      const onProgress = (progress: number) => update({ progress });
      stored.push((await upload('upload-patient-file', input, one.file, { doctor, onProgress })).id);
      dismissUpload(one);
    } catch (error) {
      update({ error: error as Error });
      listeners.onFailed({ ...one, error: error as Error });
    }
  }
  listeners.onStored(stored);
}

export const dismissUpload = ({ key }: Upload): void => publish(uploads.filter((each) => each.key !== key));

export const useUploads = ({ doctor, patientId }: UploadTarget): Upload[] =>
  useSyncExternalStore(subscribe, () => uploads).filter(
    (each) => each.doctor === doctor && each.patientId === patientId,
  );

function subscribe(subscriber: () => void): () => void {
  subscribers.add(subscriber);
  return () => subscribers.delete(subscriber);
}

function publish(next: readonly Upload[]): void {
  uploads = next;
  for (const subscriber of subscribers) subscriber();
}
