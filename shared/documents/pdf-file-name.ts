import { type Addressee, joined } from './people.ts';

/** "Muller Jean - Certificat scolaire - 12", without the signs that file systems refuse and without the ending. */
export function pdfFileNameForPatient({
  patient,
  documentId,
  label,
}: {
  patient: Addressee;
  documentId?: number;
  label: string;
}): string {
  const name = joined(' - ', joined(' ', patient.surname, patient.name), label) || 'document';
  return sanitizeFileNamePart(joined(' - ', name, documentId?.toString()));
}

export const sanitizeFileNamePart = (text: string): string =>
  text.replace(/[/\\?%*:|"<>]/g, '-').replace(/\s+/g, ' ');
