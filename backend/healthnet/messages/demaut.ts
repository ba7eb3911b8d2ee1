/*
 * Builds the package that asks for a title from one prescription and its scan. The input is
 * checked first and refused before anything is written; then one base name is formed, the XML is
 * built around it, and both files are zipped under that name. Nothing is stored or sent here: the
 * caller gets the ZIP, the plain XML and the names.
 */
import { strToU8, zipSync } from 'fflate';
import { validatePrescriberCode } from '#shared/doctors/provider-code.ts';
import type { HealthNetConfig } from '#shared/healthnet/config.ts';
import type { OrdonnanceRecord } from '#shared/healthnet/records.ts';
import { isMatricule } from '#shared/healthnet/validation.ts';
import { element, withDeclaration } from '#shared/xml/write.ts';
import { refuseHealthNet } from '../healthnet-operation.ts';
import { accidentElement, ORGANISME } from './elements.ts';
import { healthNetFileName } from './file-names.ts';

interface Demaut {
  ordonnance: OrdonnanceRecord;
  matricule: string;
  billerCode: string;
  /**
   * Written as year-month-day with hyphens, since the year and the month are cut out of it at the
   * hyphens.
   */
  sendDate: string;
  reference: string;
  scanPdf: Uint8Array;
}

/** The request for a title: a ZIP of the XML and the scanned prescription. */
export function buildDemautPackage(
  { ordonnance, matricule, billerCode, sendDate, reference, scanPdf }: Demaut,
  config: HealthNetConfig,
): { name: string; zip: Uint8Array; xml: string; pdfName: string } {
  if (!isMatricule(matricule)) refuseHealthNet('matricule');
  // The first check that fails decides which refusal the user sees, so the order of these lines
  // matters.
  if (!validatePrescriberCode(ordonnance.prescriberCode).isValid) refuseHealthNet('prescriberCode');
  if (!ordonnance.date || !ordonnance.type) refuseHealthNet('incomplete');
  // Exactly eight digits, because the pattern that reads file names expects as many after the F.
  if (!/^\d{8}$/.test(billerCode)) refuseHealthNet('billerCode');
  const { cadre, xmlLayout } = config;
  // From "2024-01-15" come the year "2024" and the month "01". The month takes the place of the
  // file's number, so the name begins with F, the biller code and 202401.
  const [year = '', month = ''] = sendDate.split('-');
  // The XML names the scan by this base, so the entry in the ZIP must carry the same one or the
  // reference leads nowhere.
  const base = healthNetFileName({
    ...{ billerCode, year, envoi: month, cadre, type: 'DEMAUT', layout: xmlLayout, sendDate, reference },
  });
  // Acts with a count of zero are dropped before numbering, so the references have no gaps: counts
  // of 2, 0 and 3 give the references 1 and 2.
  const acts = ordonnance.actes.filter(({ count }) => count > 0);
  const root = element('fichierDIE', [
    element('typeFichier', [
      element('cadreLegal', cadre),
      element('layout', xmlLayout),
      element('type', 'DEMAUT'),
    ]),
    element('demande', [
      element('identifiantDemandeur', billerCode),
      element('organisme', ORGANISME),
      element('dateEnvoi', sendDate),
      element('referenceDemande', reference),
    ]),
    element('ordonnance', [
      element('referenceOrdonnance', reference),
      element('prescripteur', ordonnance.prescriberCode),
      element('personneProtegee', matricule.replace(/\D/g, '')),
      element('dateEtablissement', ordonnance.date),
      element('identifiantFichierNumerise', `${base}.PDF`),
      element('typeOrdonnance', ordonnance.type),
      ordonnance.pathologies
        .slice(0, config.maxPathologies)
        .map((pathology) => element('codePathologie', pathology)),
      accidentElement(ordonnance.accident),
      acts.map(({ code, count }, index) =>
        element('prestation', [
          element('referencePrestation', index + 1),
          element('codeActe', code),
          element('nombre', count),
        ]),
      ),
    ]),
  ]);
  const xml = withDeclaration(root);
  // The scan is compressed already.
  const zip = zipSync({ [`${base}.XML`]: strToU8(xml), [`${base}.PDF`]: [scanPdf, { level: 0 }] });
  return { name: `${base}.ZIP`, zip, xml, pdfName: `${base}.PDF` };
}
