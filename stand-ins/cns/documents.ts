import { all, children, type Element, Fault, sequence, text } from './dom.ts';
import type { Models } from './soap.ts';

const schemas: Record<string, string> = {
  depotDocumentWrapper: 'prestataire destinataire? patient indicationsSupplementaires? depotDocument',
  depotDocument: 'entete documents',
  prestataire: 'titre? nomPrestataire prenomPrestataire adresse telephone fax email',
  adresse: 'numeroRue rue codePays codePostal localite',
  document: 'documentContent attachments?',
  documentMemoirehonoraires: 'entete pages complementInformation?',
  page: 'prestation+ paiement',
  prestation: `numeroSeance? lieuExecution etablissementHospitalier? codeExecutant? periode codeActe libelle? dent*
    prefix* suffix* face* nombreActe montantActe identifiantAutorisation? numeroAutorisation? identifiantPrescripteur?
    identifiantOrdonnance? numeroOrdonnance? dateOrdonnance?`,
  paiement: 'sousTotal report? total acompteADeduire? aPayer dateAcquittement?',
  document_dmcmal: 'entete itt infosCns',
  document_dmcrf: 'entete itt',
  document_dmcmat: 'entete itt',
  infosCns: 'codeIcd10? codeDiagnostic? dateFaitTiers? faitDeTiers numeroCas?',
};
const certified: Record<string, string> = {
  DMCMAL: 'dateEtablissement periode sortieAutorisee hospitalisation accident?',
  DMCRF: 'dateEtablissement parent periode prorogation hospitalisation',
  DMCMAT: 'dateEtablissement datePresumee',
};
const header = `typeDocument identifiantExterneDocument identifiantUnique? identifiantPrestataire
  dateEtablissementDocument acquitte?`;
/** A sample rule, so that a refusal can be tried. */
const LONGEST_LEAVE_DAYS = 366;

const refusal = (code: string, motif: string) => ({
  statut: false,
  anomalies: [{ type: 'Refus', code, motif }],
});

/**
 * The CNS's side of deposited documents, behind any transport. It takes a repeated deposit too, so that tests can count.
 * In the demo it `forgets` at each start what was deposited before, so it then withdraws any document.
 */
export function depositedDocuments({ forgets = false } = {}) {
  const documents: { id: string; type: string; xml: Element; withdrawnFor?: string; replacedBy?: string }[] =
    [];

  function deposit(root: Element) {
    for (const element of [root, ...all(root, '*')]) {
      const schema = schemas[element.localName ?? ''];
      if (schema) sequence(element, schema);
    }
    sequence(all(root, 'entete')[0], header);
    const [id, type] = [text(root, 'identifiantExterneDocument'), text(root, 'typeDocument')];
    if (type !== 'DMMHRB') {
      sequence(all(root, 'itt')[0], certified[type] ?? 'knownType');
      const days = (Date.parse(text(root, 'dateFin')) - Date.parse(text(root, 'dateDebut'))) / 86_400_000;
      if (days > LONGEST_LEAVE_DAYS) return refusal('EXEMPLE-3', 'Période trop longue');
    }
    if (all(root, 'attachmentContent').some(({ textContent }) => !textContent?.startsWith('JVBER')))
      throw new Fault('XML_XSD_VALIDATION', 'the attachment is not a PDF');
    documents.push({ id, type, xml: root });
    return { identifiantExterneDocument: id, statut: true };
  }

  function withdraw(root: Element) {
    sequence(
      root,
      'identifiantExterneAnnulation identifiantExterneDocumentAnnule identifiantExterneDocumentRemplacant? type motif',
    );
    const [identifiantExterneAnnulation, id] = children(root).map(({ textContent }) => textContent);
    const replacedBy = text(root, 'identifiantExterneDocumentRemplacant');
    const document = documents.find((each) => each.id === id);
    const isReplacementKnown = !replacedBy || documents.some((each) => each.id === replacedBy);
    if (!forgets && !(document && isReplacementKnown))
      return { identifiantExterneAnnulation, ...refusal('EXEMPLE-4', 'Document inconnu') };
    Object.assign(document ?? {}, { withdrawnFor: text(root, 'motif'), replacedBy });
    return { identifiantExterneAnnulation, statut: true };
  }

  return { documents, deposit, withdraw };
}

export const documentModels = ({ deposit, withdraw }: ReturnType<typeof depositedDocuments>): Models => ({
  '2025-ECEA-DEPOT-V1': ['ns3:depotRetour', (root) => ({ document: deposit(root) })],
  '2025-ECEA-ANNULATION-V1': ['ns4:annulationRetour', withdraw],
});
