import { randomUUID } from 'node:crypto';
import { all, children, type Element, Fault, sequence, text } from './dom.ts';
import type { Models } from './soap.ts';

const schemas = {
  v1: {
    memoire: `identifiantFacturier matricule idMemoireHonoraire justificationMedical?
      dateEtablissementMemoireHonoraire Lignes`,
    line: `identifiantExternePrestation dateDebutPrestation acte montant? lieuDePrestation dent? numeroSeance?
      typeSeance?`,
  },
  v2: {
    memoire: `identifiantMemoireHonoraires numeroMemoireHonoraires? identifiantFacturier matricule
      justificationMedical? dateEtablissementMemoireHonoraires complementInformation? Lignes devise`,
    line: `identifiantExternePrestation numeroSeance? lieuExecution identifiantExecutant dateDebutPrestation
      dateFinPrestation heure? codeActe dent? prefix? suffix* face? nombreActe montantActe? numeroAppareil?
      identifiantAutorisation? numeroAutorisation? identifiantPrescripteur? identifiantOrdonnance? numeroOrdonnance?
      dateOrdonnance?`,
  },
};
/** A sample rate, like the anomalies' codes. */
const CNS_SHARE = 0.88;
const euros = (cents: number) => (cents / 100).toFixed(2);

/**
 * The CNS's side of direct payment, behind any transport. It refuses an act that a memoire has twice on one day,
 * until that is contested. It pays every validation, even a repeated one, so that tests can count them.
 */
export function directPayments() {
  const simulations = new Map<string, { cns: number; refused: Map<string, string>; days: string[] }>();
  const contested = new Set<string>();
  /** The simulation id of each payment. */
  const payments: string[] = [];
  /** The day of each act that was paid. */
  const paidDays: string[] = [];

  function simulationOf(id: string) {
    const simulation = simulations.get(id);
    if (!simulation) throw new Fault('INVOICE_REFUSED', 'Simulation inconnue');
    return simulation;
  }

  function simulate(document: Element) {
    const schema = document.namespaceURI?.endsWith('/pid/v2/simulation') ? schemas.v2 : schemas.v1;
    const memoire = sequence(children(document)[0], schema.memoire);
    const matricule = text(memoire, 'matricule');
    if (!/^\d{13}$/.test(matricule)) throw new Fault('INVOICE_REFUSED', 'Matricule inconnu');
    const seen = new Set<string>();
    const refused = new Map<string, string>();
    const totals = { cns: 0, patient: 0 };
    const lines = all(memoire, 'LigneUTA').map((line) => {
      sequence(line, schema.line);
      const act = [matricule, text(line, 'codeActe'), text(line, 'dateDebutPrestation')].join();
      const isRefused = seen.has(act) && !contested.has(act);
      seen.add(act);
      const amount = Math.round(100 * Number(text(line, 'montantActe') || text(line, 'montant')));
      if (Number.isNaN(amount)) throw new Fault('XML_XSD_VALIDATION', 'not a decimal');
      const cns = isRefused ? 0 : Math.round(amount * CNS_SHARE);
      totals.cns += cns;
      totals.patient += amount - cns;
      const id = randomUUID();
      if (isRefused) refused.set(id, act);
      const anomaly = { type: 'Refus', code: 'EXEMPLE-1', id, motif: 'Acte déjà mis en compte le même jour' };
      return {
        identifiantPrestation: text(line, 'identifiantExternePrestation'),
        nombreActeRembourse: isRefused ? '0' : text(line, 'nombreActe') || text(line, 'nombre'),
        partStatutaire: euros(cns),
        participationPersonelle: euros(amount - cns),
        montantOpposable: euros(amount),
        anomalies: isRefused ? [anomaly] : [],
      };
    });
    const id = randomUUID();
    const days = all(memoire, 'dateDebutPrestation').map(({ textContent }) => textContent ?? '');
    simulations.set(id, { cns: totals.cns, refused, days });
    return {
      UTARetour: {
        identifiantReponseSimulation: id,
        idMemoireHonoraire:
          text(memoire, 'identifiantMemoireHonoraires') || text(memoire, 'idMemoireHonoraire'),
        matricule,
        totalParticipationPersonelle: euros(totals.patient),
        totalPartStatutaire: euros(totals.cns),
        ...(schema === schemas.v2 && { sommeTotale: euros(totals.cns + totals.patient) }),
        Lignes: { LigneUTARetour: lines },
      },
    };
  }

  function contest(document: Element) {
    sequence(document, 'identifiantReponseSimulation contestationAnomalie');
    sequence(children(document)[1], 'identifiantAnomalie codeContestation contestationTexteLibre?');
    const { refused } = simulationOf(text(document, 'identifiantReponseSimulation'));
    const act = refused.get(text(document, 'identifiantAnomalie'));
    if (!act) throw new Fault('INVOICE_REFUSED', 'Anomalie inconnue');
    contested.add(act);
    return { identifiantReponseContestation: randomUUID() };
  }

  function validate(document: Element) {
    sequence(
      document,
      `idReponseSimulation indicateurValidationMedecin indicateurValidationPersonneProtegee
        indicateurAcquittementParticipationPersonnelle`,
    );
    const id = text(document, 'idReponseSimulation');
    const { cns, refused, days } = simulationOf(id);
    const isConfirmed = children(document)
      .slice(1)
      .every((flag) => flag.textContent === 'true');
    if (refused.size || !isConfirmed) {
      return {
        anomalies: [{ type: 'Refus', code: 'EXEMPLE-2', id: randomUUID(), motif: 'Paiement non validé' }],
      };
    }
    payments.push(id);
    paidDays.push(...days);
    return {
      montantPartStatutaire: euros(cns),
      montantRecouvrement: '0.00',
      montantPaye: euros(cns),
      identifiantInitiationPaiement: randomUUID(),
    };
  }

  return { payments, paidDays, simulate, contest, validate };
}

/** Direct payment as document models of the SOAP exchange. */
export const paymentModels = ({
  simulate,
  contest,
  validate,
}: ReturnType<typeof directPayments>): Models => ({
  '2023-CNS-PID-SIM-V1': ['ns2:simulationMedecinRetour', simulate],
  '2023-CNS-PID-CON-V1': ['ns2:contestationSimulationMedecinRetour', contest],
  '2023-CNS-PID-VAL-V1': ['ns2:paiementMedecinRetour', validate],
  '2025-CNS-PID-SIM-V2': ['ns6:simulationMedecinRetour', simulate],
  '2025-CNS-PID-CON-V2': ['ns8:contestationSimulationMedecinRetour', contest],
  '2025-CNS-PID-VAL-V2': ['ns7:paiementMedecinRetour', validate],
});
