/*
 * Each key holds one filled form, and `sampleBodies` spreads the whole object into its own result.
 * The day goes through `printedDay` before it lands in a field, so these bodies carry printed
 * dates, while the certificates in `sampleBodies` take the plain day. All bodies but `demandes`
 * keep their fields under `data`; where a form has a subtype, it stands beside `data`, as
 * `protocole` or `formType`.
 */
import { printedDay } from '#shared/dates.ts';

/** The requests and care plans among `sampleBodies`. */
export function requestSamples(day: string) {
  // Spread at the top level of `demandes` but inside `data` for `demandesAnapathGeneral`. The
  // cytology request takes only the date, so it sets that field itself.
  const sampling = { nombreFlacons: '1', datePrelevement: printedDay(day), heurePrelevement: '09:40' };
  // Gives the same answer to each name in a list: `answers('oui', 'a b')` yields `{ a: 'oui', b:
  // 'oui' }`. Exactly one space must part the names, since a double space would add an empty key.
  // Where several lists are spread into one form, a name must stand in one of them only, because
  // the later spread wins.
  const answers = (answer: string, names: string) =>
    Object.fromEntries(names.split(' ').map((name) => [name, answer]));
  // The return type is inferred, and the mapped type on `sampleBodies` checks the bodies after the
  // spread. A kind that no part supplies is a type error there, but an extra key passes, as
  // TypeScript does not look for excess properties in a spread.
  return {
    demandes: {
      ...sampling,
      prelevementFixe: true,
      procPunchExerese: true,
      renseignementsCliniques: 'Nævus de l’omoplate gauche, plus foncé depuis six mois.',
      melanocytaireActive: true,
      melanocytaireTaille: '5 mm',
      suspicionMelanome: false,
      modifCouleur: true,
    },
    demandesAnapathGeneral: {
      data: {
        ...sampling,
        pieceOperatoire: 'fixe',
        organeLateralite: 'Avant-bras droit',
        renseignementsCliniques: 'Nodule sous-cutané mobile de 2 cm. Lipome ?',
      },
    },
    demandesCytoGyneco: {
      data: {
        datePrelevement: printedDay(day),
        caisseCns: true,
        analyseCytologieHpv: true,
        materielFrottisThinprep: true,
        origineCervical: true,
      },
    },
    demandesGenetique: {
      data: {
        sangPeripherique: true,
        nombreTubes: '2',
        statutPatient: 'casIndex',
        symptomatique: 'oui',
        coches: ['gastroHemochromatose', 'gastroHfe'],
        autresIndication: 'Ferritine élevée à deux reprises',
      },
    },
    demandesRitalinInitiale: {
      data: {
        ...answers('oui', 'inattentionPresente inattentionA inattentionB conclusion'),
        poids: '27',
        taille: '128',
        medicament: 'Méthylphénidate 10 mg',
      },
    },
    demandesProtocolesCns: {
      protocole: 'repatha',
      data: { demande: 'initiale', valeurs: { indicationA2: true } },
    },
    demandesAssuranceDependance: {
      data: {
        demandeAidesSoins: true,
        taille: '170',
        poids: '82',
        problemeIcd10: ['M17.1'],
        probleme: 'Gonarthrose droite évoluée',
        hygiene: 'Aide pour la douche',
        mobilite: 'Marche avec une canne ; les escaliers sont impossibles',
        duree: 'plus6mois',
      },
    },
    demandesAdapto: {
      data: {
        description: 'Gonarthrose évoluée, qui limite la marche à quelques dizaines de mètres',
        ...answers(
          'oui',
          'appuiUnilateral deboutSansAides perimetreMarche communication apteConduire evolutif',
        ),
        ...answers(
          'non',
          'appuiBilateral marcheImpossible marcheSansAides insuffisanceRespiratoire moinsSixMois irreversible',
        ),
        ...answers('non', 'desorientation troublesNeuropsy agressivite autisme demence'),
        tiercePersonne: 'nonNecessaire',
      },
    },
    demandesCarteStationnement: {
      data: {
        typeDemande: 'obtention',
        aideCanne: true,
        antecedents: 'Gonarthrose droite',
        permisConduire: true,
        aptitudeConduite: 'oui',
      },
    },
    demandesRepriseProgressive: { data: { lieu: 'Luxembourg' } },
    declarationsSoinsPalliatifs: {
      data: {
        kind: 'obtention',
        lieuSejour: 'domicile',
        projet: 'domicile',
        affCardio: true,
        icdCardio: 'I50.9',
        descriptif: 'Insuffisance cardiaque terminale',
        dateOuverture: printedDay(day),
      },
    },
    pai: {
      formType: 'general',
      data: {
        paiType: 'initial',
        dureeType: 'indeterminee',
        maladie: 'Migraine de l’enfant',
        mesuresUrgence: 'Repos au calme, puis appeler les parents',
        medicaments: [{ medicament: 'Paracétamol 250 mg' }],
        localisationEtablissement: true,
        signatureDate: printedDay(day),
      },
    },
  };
}
