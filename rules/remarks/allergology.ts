import { beside, eachCode, firstOf, moreThan, remind, rowByRow } from '../points.ts';
import { remark } from '../rule.ts';

/** Allergology and environmental medicine, whose remarks are numbered after the dentists'. */
export const ALLERGOLOGY_REMARKS = [
  remark(139, 2412, 'ALLERGOLOGIE', [
    moreThan(
      1,
      'WFB11-WFB16 WFQ11 WFD11 WFD12 WPD11 WPB11 WPB12 WPB13 WQQ11',
      '{code} : non cumulable avec les autres positions WFB*/WFQ11/WFD*/WPD11/WPB*/WQQ11 (REMARQUE pt 1, PDF l. 2412).',
    ),
    rowByRow(
      remind(
        'WQQ11',
        "{code} : exclusivement au sein du service national d'immuno-allergologie (REMARQUE pt 2, PDF l. 2412).",
      ),
      remind(
        'WFD11 WFD12 WPB12 WPB13',
        "{code} : exclusivement au service national d'immuno-allergologie ou en hospitalisation de jour non-chirurgicale (REMARQUE pt 3, PDF l. 2412).",
      ),
      remind('WFQ11', "WFQ11 : ne peut être mis en compte qu'à la pose (REMARQUE pt 4, PDF l. 2412)."),
      remind(
        'WFB16',
        'WFB16 : à mettre en compte uniquement après un prick test au résultat négatif réalisé lors de la même séance — non vérifiable automatiquement (REMARQUE pt 5, PDF l. 2412).',
      ),
      remind(
        'WPD11',
        "WPD11 : maximum 2 fois par période de 12 mois ; traitement d'immunothérapie ≤ 60 mois par allergène (REMARQUE pt 6, PDF l. 2412).",
      ),
    ),
  ]),
  remark(140, 3456, 'MEDECINE-ENVIRONNEMENT', [
    eachCode('RKP11 RKP12', (code) =>
      moreThan(
        1,
        code,
        "{code} : ne peut être mis en compte qu'une seule fois dans le chef du patient (REMARQUE pt 1, PDF l. 3456).",
      ),
    ),
    remind(
      'RKP11',
      'RKP11 : nécessite la réalisation préalable de deux examens cliniques à des dates différentes (REMARQUE pt 2, PDF l. 3456).',
    ),
    rowByRow(
      firstOf(
        beside(
          'RKP12',
          'RKP11',
          "RKP12 : non cumulable avec RKP11 — RKP12 ne peut être mis en compte qu'au plus tôt un mois après la mise en compte de RKP11 ; or RKP11 figure sur le même mémoire (REMARQUE pt 3, PDF l. 3456).",
        ),
        remind(
          'RKP12',
          "RKP12 : au plus tôt un mois après la mise en compte de RKP11 — vérifier l'historique (REMARQUE pt 3, PDF l. 3456).",
        ),
      ),
      remind(
        'RKP12',
        "RKP12 : nécessite la réalisation d'un 3e examen clinique (et au besoin d'un 4e) (REMARQUE pt 4, PDF l. 3456).",
      ),
    ),
    eachCode('RKP11 RKP12', (code) =>
      remind(
        code,
        "{code} : réservé aux médecins disposant de compétences en médecine de l'environnement et en santé au travail, exerçant au sein du service national de médecine de l'environnement (REMARQUE pt 5, PDF l. 3456).",
      ),
    ),
  ]),
];
