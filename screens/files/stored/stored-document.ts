import i18next from 'i18next';
import { documentTitle } from '#shared/labs/titles.ts';
import { effectiveType } from '../preview/viewers.ts';

/** What lists know of a stored document. A row of the history has these fields, and a notice gives them. */
export interface StoredDocument {
  id: number;
  name: string | null;
  title: string | null;
  type: string | null;
  regibox_titles: string | null;
  regibox_has_lab_data: number | null;
  child_file_id: number | null;
  child_file_type: string | null;
  hasOcrText?: boolean;
}

/** One way to look at a document: one of its files, or the text that was read from it. */
export interface DocumentView {
  /** "PDF", "JPG", "OCR" … A laboratory's values are "Résultats". */
  badge: string;
  fileId: number;
  type: string;
  isText?: true;
}

export function viewsOf(document: StoredDocument): DocumentView[] {
  const { id, child_file_id: twinId } = document;
  const files = [
    { fileId: id, type: effectiveType(document.type, document.name) },
    ...(twinId ? [{ fileId: twinId, type: effectiveType(document.child_file_type, null) }] : []),
  ]
    .filter(({ type }) => type !== 'xml' || document.regibox_has_lab_data !== 0)
    .sort((one, other) => Number(one.type === 'xml') - Number(other.type === 'xml'))
    .map((file) => ({ ...file, badge: badgeOf(file.type) }));
  return document.hasOcrText && files[0] ? [...files, { ...files[0], badge: 'OCR', isText: true }] : files;
}

function badgeOf(type: string): string {
  if (type === 'xml') return i18next.t('documents.labValues', 'Résultats');
  return type === 'dcm' ? 'DICOM' : type.toUpperCase();
}

/** A lab result opens as its report, in which the abnormal values are marked. */
export function firstView(document: StoredDocument): DocumentView {
  const views = viewsOf(document);
  return (
    views.find(({ type }) => type === 'xml') ??
    views[0] ?? {
      badge: badgeOf('xml'),
      fileId: document.id,
      type: 'xml',
    }
  );
}

/** The title, else the lab's titles, else the file's name. That of an XML file says nothing, so it gives "". */
export function displayTitle(document: StoredDocument): string {
  const { name, type } = document;
  const fileName = effectiveType(type, name) === 'xml' ? '' : name?.replace(/\.(pdf|dcm|jpe?g|png)$/i, '');
  return documentTitle(document) || fileName || '';
}
