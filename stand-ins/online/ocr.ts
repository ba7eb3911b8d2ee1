/*
 * Answers requests to read a PDF with one fixed text, once the content type, the input and two
 * limits have been checked.
 */
import { json } from '../harness.ts';
import type { Backend } from './backend.ts';
import type { Routes } from './routes.ts';

/** It reads nothing: every PDF gets the same answer. */
export interface OcrService {
  answer: { body: string; cleanedText?: string; title?: string; conclusion?: string; matricule?: string };
  perDoctor: number;
  perNetwork: number;
}

export function ocrRoutes({ ocr }: Backend): Routes {
  const {
    answer = { body: 'Texte d’exemple du service de démonstration.', title: 'Courrier' },
    perDoctor = 50,
    perNetwork = 200,
  } = ocr ?? {};
  const served: string[] = [];
  // `status` comes after the spread so that it replaces any that `json` sets.
  const refused = (status: number, error: string) => ({ ...json({ error }), status });
  return {
    'POST /ocr/pdf'({ body, headers }) {
      if (headers['content-type'] !== 'application/json') return refused(415, 'json_required');
      const { pdfBase64 = '', codePrestataire } = JSON.parse(body.toString());
      // Decodes the file and compares its first five bytes with the mark that opens a PDF.
      const isPdf = Buffer.from(pdfBase64, 'base64').toString('latin1', 0, 5) === '%PDF-';
      if (!isPdf || !codePrestataire) return refused(400, 'invalid_request');
      // Only answered requests are counted. With a limit of 50, the 51st for the same code is
      // refused.
      if (served.filter((code) => code === codePrestataire).length >= perDoctor)
        return refused(429, 'ocr_daily_limit');
      if (served.length >= perNetwork) return refused(429, 'ocr_network_limit');
      served.push(codePrestataire);
      return json(answer);
    },
  };
}
