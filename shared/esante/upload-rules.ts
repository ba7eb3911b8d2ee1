import { type Text, text } from '../screen-text.ts';
import { type DspDocumentMetadata, summaryMetadata } from './submission.ts';

const isSame = (one: { code: string; codingScheme: string }, other: { code: string; codingScheme: string }) =>
  one.code.trim().toLowerCase() === other.code.trim().toLowerCase() &&
  one.codingScheme.trim() === other.codingScheme.trim();

/** A summary goes out under fixed codes. */
export const isPatientSummary = ({ documentTypeCode }: DspDocumentMetadata): boolean =>
  isSame(documentTypeCode, summaryMetadata.documentTypeCode);

/** Returns the first rule that a patient summary breaks. */
export function checkPatientSummaryMetadata(given: DspDocumentMetadata): Text | null {
  if (!isSame(given.documentClassCode, summaryMetadata.documentClassCode))
    return text('dsp.rules.class', 'Un résumé patient a la classe 15 (Synthèses).');
  if (!isSame(given.documentFormatCode, summaryMetadata.documentFormatCode))
    return text('dsp.rules.format', 'Un résumé patient a le format PDF.');
  if (!isSame(given.documentConfidentialityCode, summaryMetadata.documentConfidentialityCode))
    return text('dsp.rules.confidentiality', 'Un résumé patient a la confidentialité N.');
  if (!given.documentLanguage.trim())
    return text('dsp.rules.language', 'Indiquez la langue du résumé patient.');
  return null;
}

/** Whether a PDF says that it is a PDF/A-1b. Markers in a compressed stream aren't seen. */
export function hasPdfA1bMarkers(bytes: Uint8Array): boolean {
  const content = new TextDecoder().decode(bytes).toLowerCase();
  return (
    /pdf\/a-1-?b/.test(content) ||
    (/pdfaid:part\D*1/.test(content) && /pdfaid:conformance[^a-z]*b/.test(content))
  );
}
