/*
 * Checks that the elements of a HealthNet file hold the expected children in the expected order.
 * orderProblem turns an element's form from the table into a regular expression, tests the child
 * names against it, then descends into the children. The CNS calls it on the root of each request
 * and notes the first problem.
 */
import { childrenOf, type XmlElement } from '#shared/xml/read.ts';

/** The children of each element in their order. One with a question mark may be absent, one with a star repeats. */
const orders: Readonly<Record<string, string>> = {
  fichierDIE: 'typeFichier demande ordonnance',
  typeFichier: 'cadreLegal layout type',
  demande: 'identifiantDemandeur organisme dateEnvoi referenceDemande',
  ordonnance:
    'referenceOrdonnance prescripteur personneProtegee dateEtablissement identifiantFichierNumerise typeOrdonnance codePathologie* accident? prestation*',
  decompteFacturation: 'typeDecompte entete facture*',
  typeDecompte: 'cadreLegal layout type',
  entete:
    'identifiantFacturier organisme dateEnvoi referenceFichierFacturation periodeDecompte demandeDecompte',
  periodeDecompte: 'exercice mois',
  demandeDecompte: 'nombre devise montantBrut montantNet',
  facture:
    'referenceFacture numeroOrdreFacture identifiantPersonneProtegee dateEtablissementFacture prestation* demandeFacture',
  demandeFacture: 'nombre devise montantBrut montantNet',
  'decompteFacturation prestation':
    'referencePrestation numeroOrdrePrestation acte periodePrestation demandePrestation montantUnitaire lieuPrestation identifiantExecutant numeroTitre accident?',
  'fichierDIE prestation': 'referencePrestation codeActe nombre',
  demandePrestation: 'nombre devise montantBrut montantNet',
  accident: 'numeroAccident? dateAccident?',
};

/** Says which element has other children than it should, or in another order. */
export function orderProblem(root: XmlElement, within: XmlElement = root): string | undefined {
  const name = within.localName ?? '';
  // A prestation has other children in a billing file than in a title request, so the key with the
  // root's name goes first.
  const order = orders[`${root.localName} ${name}`] ?? orders[name];
  const children = childrenOf(within);
  // An element without a form isn't checked itself, but its children still are.
  if (order) {
    // The form "numeroAccident? dateAccident?" becomes (?:numeroAccident )?(?:dateAccident )?. The
    // space after each name keeps one name from matching the start of another.
    const form = order.replace(/(\w+)([?*]?) ?/g, '(?:$1 )$2');
    const found = children.map(({ localName }) => `${localName} `).join('');
    if (!new RegExp(`^${form}$`).test(found)) return `${name} holds ${found}`;
  }
  for (const child of children) {
    const problem = orderProblem(root, child);
    if (problem) return problem;
  }
  return undefined;
}
