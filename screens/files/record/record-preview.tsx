/*
 * Keeps the current view of a file in state and provides `WindowDoctor` anew, so that the preview
 * below it works with the colleague's code when `doctor` is given.
 */
import { use, useState } from 'react';
import { WindowDoctor } from '../../data/operations.ts';
import { type DocumentView, firstView, type StoredDocument } from '../stored/stored-document.ts';
import { StoredPreview } from '../stored/stored-preview.tsx';

interface Props {
  file: StoredDocument & { patient_id: number | null };
  /** The colleague whose file it is. */
  doctor?: string;
  startView?: DocumentView;
  onClose(): void;
}

/** A patient's file over the record. */
export function RecordPreview({ file, doctor, startView, onClose }: Props) {
  // Read at mounting only: a later `startView` doesn't change the view.
  const [view, setView] = useState(startView ?? firstView(file));
  const own = use(WindowDoctor);
  return (
    <WindowDoctor value={doctor ?? own}>
      <StoredPreview document={file} patientId={file.patient_id} onView={setView} {...{ view, onClose }} />
    </WindowDoctor>
  );
}
