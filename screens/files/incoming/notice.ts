import type { AnswerOf } from '../../data/operations.ts';
import type { StoredDocument } from '../stored/stored-document.ts';

export type Notice = AnswerOf<'get-notification-rows'>[number];

export const documentOf = (notice: Notice): StoredDocument => ({
  ...notice,
  id: notice.file_id,
  name: notice.file_name,
  title: notice.file_title,
  type: notice.file_type,
  hasOcrText: Boolean(notice.has_ocr_text || notice.child_has_ocr_text),
});

/** The XML file of a lab result that has no patient yet, if it names one person. */
export function identityFileOf(notice: Notice): number | null {
  if (notice.patient_id !== null || notice.file_source !== 'regibox') return null;
  if (notice.regibox_person === 'none') return null;
  if (notice.file_type?.toLowerCase() === 'xml') return notice.file_id;
  return notice.child_file_type?.toLowerCase() === 'xml' ? notice.child_file_id : null;
}
