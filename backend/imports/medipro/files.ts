import { isTrueCell, valueText } from '#shared/imports/values.ts';
import { type Database, sql } from '../../core/database.ts';
import { reportAlive } from '../../core/processes/process.ts';
import { findDocument, readImportFile } from '../documents.ts';
import { ownerOfReport } from '../lab-owner.ts';
import { beginsWith, fileNameIn, pathKey } from '../named-files.ts';
import type { NamedFile, Staged } from '../source.ts';
import type { StagedRow } from '../staged-rows.ts';
import { mediproCard } from './card.ts';
import { scanName } from './papers.ts';

/** Under which names a document of `ext_docs` may lie in the folder. */
export const namesOf = ({ nom_fichier, nom_originale }: StagedRow): NamedFile['names'] =>
  [nom_fichier, nom_originale].map(valueText);

/** MediPro's own records know better than its archive of the former program whose a picture is. */
export const oldNames = (name: string): NamedFile['names'] => [null, null, name];

/** Whether MediPro has taken over a picture of the former program. */
export const isOfMedipro = (db: Database, name: string, patient: string | null): boolean =>
  !!db.value`SELECT 1 FROM own_named_files WHERE ${beginsWith(pathKey(name))} AND (patient IS ${patient} OR is_deleted)
    AND place < ${oldNames(name).length - 1}`;

/** The picture that a document of the former program stands for. */
export function imageName(row: StagedRow): string | null {
  const name = fileNameIn(valueText(row.TEXTE) || valueText(row.TEXTE2));
  return /^[^\s\\/:*?"<>|]+\.(bmp|jpe?g|png|tiff?|gif|pdf)$/i.test(name) ? name : null;
}

export function* mediproFiles({ db }: Staged): Generator<NamedFile> {
  const documents = db.all<StagedRow>`SELECT document.*, place.patient FROM own_ext_docs AS document
    LEFT JOIN (SELECT document, patient FROM own_attachments UNION SELECT document, holder FROM own_lab_files
      UNION SELECT Doc_attach_ID, PATIENT_ID_ FROM own_analyses) AS place ON place.document = id_ext_document`;
  for (const { patient = null, ...row } of documents) {
    // One that hangs on no record any more counts as deleted.
    const isDeleted = !patient || isTrueCell(row.supprimer) || isTrueCell(row.Doc_Introuvable);
    yield { patient, names: namesOf(row), title: row.titre, day: row.Date_Doc, isDeleted };
  }
  for (const { patient, text } of db.all<Record<'patient' | 'text', string | null>>`
    SELECT PATIENT_ID_ AS patient, texte AS text FROM own_radio
    UNION ALL SELECT PATIENT_ID_, texte FROM own_prescriptions`)
    if (scanName(text)) yield { patient, names: [scanName(text)] };
  for (const { patient, name } of db.all<Record<'patient' | 'name', string | null>>`
    SELECT PATIENT_ID_ AS patient, nom_fichier AS name FROM own_photos JOIN own_radio ON id_radiologie = DOC_ID`)
    yield { patient, names: [valueText(name)] };
  for (const row of db.all<StagedRow>`SELECT PATIENT, TEXTE, TEXTE2 FROM own_zz_documents`) {
    const name = imageName(row);
    if (name) yield { patient: row.PATIENT ?? null, names: oldNames(name) };
  }
}

/** Looks into the laboratories' files that only a number gives to somebody: a newborn's often bears his mother's. */
export async function readLabFiles(db: Database): Promise<void> {
  const files = db.all<StagedRow>`SELECT document.*, holder FROM own_ext_docs AS document
    JOIN (SELECT DISTINCT document, holder FROM own_lab_files) AS file ON file.document = id_ext_document`;
  for (const row of files) {
    reportAlive();
    const found = findDocument(db, namesOf(row), row.holder ?? null);
    // One that can't be read is listed with everybody whose it may be.
    const read = typeof found === 'string' ? null : await readImportFile(found.file).catch(() => null);
    const cards = db.all<StagedRow>`SELECT * FROM own_patient
      WHERE id_patients IN (SELECT patient FROM own_lab_files WHERE document = ${row.id_ext_document})
      GROUP BY id_patients`;
    const people = cards.map((card) => ({ reference: card.id_patients!, card: mediproCard(card) }));
    const owner = await ownerOfReport(read?.bytes, people);
    db.run`UPDATE own_lab_files SET is_his = ${owner ? sql`patient = ${owner}` : sql`NULL`}
      WHERE document = ${row.id_ext_document}`;
  }
}
