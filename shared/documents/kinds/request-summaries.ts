/*
 * Says which values of a request the history shows, by kind and then by column or path in the
 * JSON. `summaries` spreads these entries into its own table. Only the genetics entry is computed,
 * from the catalogue, so an item added there reaches the history without a change here.
 */
import { text, verbatim } from '../../screen-text.ts';
import { geneticsAnalyses, geneticsIndications } from './demandesGenetique/catalogue.ts';

const urgent = text('pathologyForms.urgent', 'Urgent');
const obtention = text('demandeCarteStationnementModal.obtention', 'Obtention');
const initiale = text('demandeProtocoleCnsModal.initiale', 'Demande initiale');
const prolongation = text('demandeProtocoleCnsModal.prolongation', 'Demande de prolongation');

const geneticsItems = [...geneticsIndications, ...geneticsAnalyses];
/** An "Autre" is known by what was typed beside it. */
const unnamed = geneticsItems.filter(({ label }) => label === 'Autre');
/**
 * `includes` compares by identity, which works because `filter` returns the same objects. Each
 * item thus lands in exactly one list: a named one shows its label when its key is in `coches`,
 * and an "Autre" shows the text stored at `textes.` plus its key.
 */
const named = geneticsItems.filter((item) => !unnamed.includes(item));

/**
 * `as const` keeps each `true` a literal. Widened to `boolean`, it would no longer fit the
 * `Summary` type.
 */
export const requestSummaries = {
  demandes: { urgent, renseignements_cliniques: true },
  demandesAnapathGeneral: { urgent, organeLateralite: true, renseignementsCliniques: true },
  demandesCytoGyneco: {
    urgent,
    analyseCytologieHpv: text('demandeCytoGynecoModal.analyseCytologieHpv', 'Cytologie et HPV'),
    analyseCytologie: text('demandeCytoGynecoModal.analyseCytologie', 'Cytologie'),
    contexteCliniqueRemarques: true,
  },
  demandesGenetique: {
    coches: Object.fromEntries(named.map(({ key, label }) => [key, verbatim(label)])),
    ...Object.fromEntries(unnamed.map(({ key }) => [`textes.${key}`, true as const])),
    autresIndication: true,
    autresAnalyse: true,
  },
  demandesRitalinInitiale: { medicament: true },
  demandesProtocolesCns: {
    demande: { initiale, prolongation },
    'valeurs.medicament': true,
    'valeurs.specialite': true,
  },
  demandesAssuranceDependance: { problemeIcd10: true, probleme: true },
  demandesAdapto: { description: true },
  demandesCarteStationnement: {
    typeDemande: {
      obtention,
      renouvellement: text('demandeCarteStationnementModal.renouvellement', 'Renouvellement'),
    },
  },
  declarationsSoinsPalliatifs: { kind: { obtention, prolongation }, descriptif: true, motifs: true },
  pai: { maladie: true, allergene: true },
} as const;
