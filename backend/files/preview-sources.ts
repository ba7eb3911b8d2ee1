import { extensionPoint } from '#shared/extension-point.ts';
import type { FileAnswer } from '../core/calls/bytes.ts';
import type { DoctorData } from '../core/database.ts';

export interface PreviewAddress {
  fileUuid: string;
  patientId?: number | undefined;
  noteUuid: string;
}

/** Files that lie elsewhere than in the file store, by the `source` of a preview. */
export const previewSources =
  extensionPoint<Record<string, (address: PreviewAddress, here: DoctorData) => Promise<FileAnswer>>>();
