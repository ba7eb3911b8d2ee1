/*
 * Describes how the request documents appear in the screens: a constant table, keyed by document
 * kind, of icons, labels, categories and display keys. Plain entries hold fixed values, while the
 * kinds that come in several types use functions that take the row's type and work out a title or
 * a width from it. Nothing here keeps state, so whoever reads the table decides when those
 * functions run.
 */
import {
  IconBackpack,
  IconBus,
  IconDna,
  IconFileCheck,
  IconHeartHandshake,
  IconHomeHeart,
  IconMicroscope,
  IconParking,
  IconPill,
  IconStairsUp,
  IconTestPipe,
} from '@tabler/icons-react';
import { isProtocol, protocolTitles } from '#shared/documents/kinds/demandesProtocolesCns/titles.ts';
import { isPaiType, paiTitles } from '#shared/documents/kinds/pai/titles.ts';
import { text } from '../data/text.ts';
import type { DocumentScreen } from './kinds.ts';

/**
 * The keys are document kinds in the plural form, while `displayKey` is a separate name that often
 * differs from them, as with `demandes` and `demandeAnapathDermato`, so one can't be derived from
 * the other. `satisfies` checks each entry against `DocumentScreen` but keeps the exact keys and
 * the optional fields of each entry in the type.
 */
export const requestScreens = {
  demandes: {
    displayKey: 'demandeAnapathDermato',
    category: 'DemandesAnapathDermato',
    icon: IconMicroscope,
    label: text('headerPatientMenu.demandeAnapathDermato', 'Anapath : dermatologie'),
  },
  demandesAnapathGeneral: {
    displayKey: 'demandeAnapathGeneral',
    category: 'DemandesAnapathGeneral',
    icon: IconMicroscope,
    defaultWidth: 400,
    label: text('headerPatientMenu.demandeAnapathGeneral', 'Anapath : général'),
  },
  demandesCytoGyneco: {
    displayKey: 'demandeCytoGyneco',
    category: 'DemandesCytoGyneco',
    icon: IconTestPipe,
    defaultWidth: 400,
    label: text('headerPatientMenu.demandeCytoGyneco', 'Cytologie gynécologique'),
  },
  demandesGenetique: {
    displayKey: 'demandeGenetique',
    category: 'DemandesGenetique',
    icon: IconDna,
    label: text('headerPatientMenu.demandeGenetique', 'Génétique constitutionnelle'),
  },
  demandesRitalinInitiale: {
    displayKey: 'demandeRitalinInitiale',
    category: 'DemandesRitalinInitiale',
    icon: IconPill,
    defaultWidth: 400,
    label: text('headerPatientMenu.demandeRitalinInitiale', 'Stimulants (TDAH) : demande initiale'),
  },
  demandesProtocolesCns: {
    displayKey: 'demandeProtocoleCns',
    category: 'DemandesProtocolesCns',
    icon: IconFileCheck,
    label: text('headerPatientMenu.demandeProtocoleCns', 'Demande de prise en charge'),
    // `isProtocol` narrows the plain string, so that the lookup is only made with a known key. Any
    // other type gives undefined instead of failing on `.label`.
    titleOf: (type: string) => (isProtocol(type) ? protocolTitles[type].label : undefined),
    actionPrefix: 'protocoleCns-',
  },
  demandesAssuranceDependance: {
    displayKey: 'demandeAssuranceDependance',
    category: 'DemandesAssuranceDependance',
    icon: IconHomeHeart,
    label: text('headerPatientMenu.demandeAssuranceDependance', 'Assurance dépendance (R20)'),
  },
  demandesAdapto: {
    displayKey: 'demandeAdapto',
    category: 'DemandesAdapto',
    icon: IconBus,
    defaultWidth: 400,
    label: text('headerPatientMenu.demandeAdapto', 'Carte ADAPTO (certificat médical)'),
  },
  demandesCarteStationnement: {
    displayKey: 'demandeCarteStationnement',
    category: 'DemandesCarteStationnement',
    icon: IconParking,
    defaultWidth: 400,
    label: text('headerPatientMenu.demandeCarteStationnement', 'Carte de stationnement'),
  },
  demandesRepriseProgressive: {
    displayKey: 'demandeRepriseProgressive',
    category: 'DemandesRepriseProgressive',
    icon: IconStairsUp,
    label: text('headerPatientMenu.demandeRepriseProgressive', 'Reprise progressive du travail (RPTRT)'),
  },
  declarationsSoinsPalliatifs: {
    displayKey: 'declarationSoinsPalliatifs',
    category: 'DeclarationsSoinsPalliatifs',
    icon: IconHeartHandshake,
    defaultWidth: 400,
    label: text('headerPatientMenu.declarationSoinsPalliatifs', 'Déclaration de soins palliatifs'),
  },
  pai: {
    displayKey: 'paiForms',
    category: 'PaiForms',
    icon: IconBackpack,
    // The width depends on the type here: 'majorite' and 'arret' give 320, and any other string,
    // even an unknown one, gives 400.
    defaultWidth: (type: string) => (['majorite', 'arret'].includes(type) ? 320 : 400),
    label: text('headerPatientMenu.paiForms', 'PAI (médecine scolaire)'),
    // Unlike the protocol titles, an entry of `paiTitles` is the title itself, without a `label`
    // field. An unknown type gives undefined.
    titleOf: (type: string) => (isPaiType(type) ? paiTitles[type] : undefined),
  },
} satisfies Record<string, DocumentScreen>;
