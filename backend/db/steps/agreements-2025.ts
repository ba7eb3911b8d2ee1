/*
 * Adds new agreement texts to the database as rows of `user_agreement` and `dpa`, for the doctor
 * to accept. Each row carries its HTML text, read from the resources, and its checkboxes as JSON,
 * so a later change to the lists below doesn't reach rows that are already stored. Existing rows
 * are left as they are. Nothing here looks for an earlier run, unlike `storeAgreement`: a second
 * call would insert the same texts again, so both functions rely on being run once per database.
 */
import { readResource } from '#backend/core/files/resources.ts';
import type { Database } from '../../core/database.ts';
import type { AgreementCheckbox } from './makers.ts';

/** The user agreements of October 2025, and the addendum for those who had accepted an earlier one. */
export function offerAgreements2025(db: Database): void {
  for (const type of ['zuv', 'full']) {
    // An aggregate without GROUP BY gives one row even if no agreement of this type exists, so the
    // insert always happens: the version is then 1. If versions 1 and 2 are there, it is 3.
    db.run`
      INSERT INTO user_agreement (text, version, created_at, type, document_config)
      SELECT ${readResource(`agreements/user-agreement-202510-${type}.html`)}, coalesce(max(version), 0) + 1,
        datetime('now'), ${type}, ${JSON.stringify({ checkboxes: agreementBoxes })}
      FROM user_agreement WHERE type = ${type}`;
  }
  const addendum = readResource('agreements/addendum-novation-202510.html');
  for (const accepted of ['full', 'zuv']) {
    // Both rows share the text, the type and version 1, and differ in the agreement type that they
    // require. The range from 1 to 1 names the first version alone, so the versions added above,
    // if they follow a version 1, lie outside it.
    db.run`
      INSERT INTO user_agreement (text, version, created_at, type, document_config,
        requires_accepted_type, requires_accepted_version_min, requires_accepted_version_max)
      VALUES (${addendum}, 1, datetime('now'), 'addendum-novation',
        ${JSON.stringify({ checkboxes: addendumBoxes })}, ${accepted}, 1, 1)`;
  }
}

/** One more version of the agreement on data processing by the remote backup. */
export function offerDataProcessingAgreement(db: Database): void {
  // The version is counted over the whole table, as `dpa` has no types: 1 if it is empty,
  // otherwise one above the highest.
  db.run`
    INSERT INTO dpa (text, version, created_at, document_config)
    SELECT ${readResource('agreements/dpa-20251201.html')}, coalesce(max(version), 0) + 1, datetime('now'),
      ${JSON.stringify({ checkboxes: dataProcessingBoxes })}
    FROM dpa`;
}

/**
 * Each `dependsOn` must name the `id` of another box in the same list. Here they form a chain:
 * scrolling to the end frees `explicit`, that frees `deviceSecurity`, and only that frees
 * `localDataControl`.
 */
const agreementBoxes: AgreementCheckbox[] = [
  {
    id: 'explicit',
    label:
      'Je confirme avoir lu et compris <strong>l’intégralité</strong> de cet Accord Utilisateur. Cette validation vaut <strong>signature électronique</strong> et aucune signature manuscrite n’est requise.',
    required: true,
    enableAfterScroll: true,
  },
  {
    id: 'privacyNotice',
    label:
      'J’ai pris connaissance de la Politique de confidentialité et des traitements nécessaires à l’exécution du contrat, tels que décrits dans l’Accord.',
    required: true,
    dependsOn: 'explicit',
  },
  {
    id: 'professionalCapacity',
    label:
      'Je déclare agir en ma <strong>qualité de professionnel de santé</strong> autorisé et avoir la capacité légale d’accepter cet Accord.',
    required: true,
    dependsOn: 'explicit',
  },
  {
    id: 'deviceSecurity',
    label:
      'Si j’utilise un ordinateur privé, je m’engage à appliquer des mesures minimales : mises à jour, chiffrement, antivirus et contrôle d’accès.',
    required: true,
    dependsOn: 'explicit',
    section: 'Utilisation sur ordinateur privé',
  },
  {
    id: 'localDataControl',
    label:
      'Sur un ordinateur privé, je réponds de la sécurité et de la confidentialité des données qui s’y trouvent. Dans les limites de la loi, le prestataire désigné dans l’Accord ne répond pas des incidents dus uniquement à un manquement à ces mesures.',
    required: true,
    dependsOn: 'deviceSecurity',
    section: 'Utilisation sur ordinateur privé',
  },
];

/**
 * Every other box hangs directly on `explicit`, so once that is ticked they can be ticked in any
 * order.
 */
const addendumBoxes: AgreementCheckbox[] = [
  {
    id: 'explicit',
    label:
      'Je confirme avoir lu et compris le présent avenant relatif à la substitution de partie contractante (cession de contrat).',
    required: true,
    enableAfterScroll: true,
  },
  {
    id: 'entityChange',
    label:
      'J’accepte la cession de mon contrat à la <strong>société cessionnaire désignée dans l’avenant</strong>.',
    required: true,
    dependsOn: 'explicit',
  },
  {
    id: 'oldEntityRelease',
    label:
      'Je libère la <strong>société cédante désignée dans l’avenant</strong> de toute obligation et responsabilité au titre du contrat, <strong>y compris pour la période antérieure à la date d’effet</strong>, selon les termes de l’avenant.',
    required: true,
    dependsOn: 'explicit',
  },
  {
    id: 'dataConsent',
    label:
      'Je consens au transfert des <strong>seules données contractuelles et de facturation strictement nécessaires</strong> à la continuité du service ; les rôles de traitement demeurent inchangés (Client responsable des actes de facturation médicale ; Cessionnaire responsable des données de compte/facturation).',
    required: true,
    dependsOn: 'explicit',
  },
  {
    id: 'esign',
    label:
      "Je reconnais que cette validation vaut signature électronique et qu'aucune signature manuscrite n'est requise.",
    required: true,
    dependsOn: 'explicit',
  },
];

const dataProcessingBoxes: AgreementCheckbox[] = [
  {
    id: 'dpa_read',
    label: "Je confirme avoir lu et compris l'ensemble du DPA relatif au service de sauvegarde à distance.",
    required: true,
    enableAfterScroll: true,
  },
];
