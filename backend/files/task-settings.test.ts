/*
 * Tests how the task settings, stored as JSON in each doctor's database, are kept equal among
 * doctors. The cases cover merging document types, taking in imported ones, and recovering from
 * damaged or outdated copies. The helpers work directly on the tables, so that a test can set up
 * differences and compare the raw copies.
 */
import { expect, test } from 'vitest';
import { addDoctor, type TestDoctor, testPractice } from '../app/testing.ts';
import { insert } from '../core/database.ts';
import { closeDatabase, databaseOf } from '../db/doctor-databases.ts';
import { storeSetting } from '../db/settings.ts';
import { changeTaskSettings, readTaskSettings, takeInFileTypes } from './task-settings.ts';

const KEY = 'task-settings';
const stored = ({ db }: TestDoctor) => JSON.parse(db.value`SELECT value FROM settings WHERE key = ${KEY}`!);
/**
 * Adds a label and one file that uses it, and returns the file's id, by which `typeOf` later tells
 * where the file's type went.
 */
const addType = (doctor: TestDoctor, name: string, id: number) => {
  insert(doctor.db, 'file_labels', { id, name, icon: '', color: '#000000', sort_order: id * 10 });
  return insert(doctor.db, 'files', { name: 'a', type: 'pdf', content_type: id });
};
/**
 * The join drops labels that are missing or deleted, so such a file gives undefined.
 */
const typeOf = ({ db }: TestDoctor, file: number) =>
  db.value`SELECT l.name FROM files f JOIN file_labels l ON l.id = content_type AND l.deleted_at IS NULL WHERE f.id = ${file}`;

test('document types keep their ids, except where doctors used one for different things', () => {
  const [one, other] = [testPractice(), addDoctor()];
  for (const doctor of [one, other]) addType(doctor, 'Cardio', 4);
  const privateFile = addType(one, 'Privé', 5);
  // Id 5 is 'Privé' at one doctor and 'Sport' at the other, who has 'privé ' as 6. The last file
  // uses 7, for which there is no label.
  const files = [
    addType(other, 'Sport', 5),
    addType(other, 'privé ', 6),
    insert(other.db, 'files', { content_type: 7 }),
  ];
  const rules = [{ uuid: crypto.randomUUID(), word: 'lns', fileTypeId: 5 }];
  storeSetting(one.db, 'regibox-type-rules', JSON.stringify({ version: 3, rules }));

  const { fileTypes, nextFileTypeId, regiboxTypeRules } = readTaskSettings(one);
  const custom = fileTypes.slice(3).map(({ id, name }) => `${id} ${name}`);
  // Names are compared without case and outer spaces, so 'Privé' joins 6 and 5 is left to 'Sport'.
  // The next id is 8, since a file already uses 7.
  expect([custom, nextFileTypeId]).toEqual([['4 Cardio', '6 privé', '5 Sport'], 8]);
  expect([typeOf(one, privateFile), ...files.map((file) => typeOf(other, file))]).toEqual([
    'privé',
    'Sport',
    'privé',
    undefined,
  ]);
  // The rule pointed to 5 at the first doctor, so it must follow 'Privé' to 6.
  expect(regiboxTypeRules).toEqual([{ ...rules[0], fileTypeId: 6 }]);
  expect(stored(other)).toEqual(stored(one));
});

test('document types that an import brought along are everybody’s, and its documents keep theirs', () => {
  const [one, other] = [testPractice(), addDoctor()];
  const colleagues = addType(other, 'Cardio', 4);
  // Creates the shared settings before the import, so that the new labels meet existing ones.
  readTaskSettings(one);
  const imported = [addType(one, 'Sport', 8), addType(one, ' cardio', 9)];
  takeInFileTypes(one);
  expect(imported.map((file) => typeOf(one, file))).toEqual(['Sport', 'Cardio']);
  expect(typeOf(other, colleagues)).toBe('Cardio');
  expect(readTaskSettings(other).fileTypes.slice(3)).toMatchObject([{ name: 'Cardio' }, { name: 'Sport' }]);
  expect(stored(other)).toEqual(stored(one));
});

test('a damaged copy is replaced by a colleague’s, and the last one is kept', () => {
  const [one, other] = [testPractice(), addDoctor()];
  const { boards } = readTaskSettings(one);
  changeTaskSettings(other, { kind: 'board-delete', boardUuid: boards[0]!.uuid }, 'unavailable');
  // Cut-off JSON can't be parsed, so the answer must come from the colleague's copy, which already
  // lacks the first board.
  storeSetting(one.db, KEY, '{"mark":');
  expect(readTaskSettings(one).boards).toEqual(boards.slice(1));
  for (const { db } of [one, other]) storeSetting(db, KEY, 'damaged');
  expect(() => readTaskSettings(one)).toThrow('unavailable');
  // With no intact copy left, reading fails and must not overwrite the text with defaults.
  expect(one.db.value`SELECT value FROM settings WHERE key = ${KEY}`).toBe('damaged');
});

test('a restored database takes over what it missed', () => {
  const [one, other] = [testPractice(), addDoctor()];
  readTaskSettings(one);
  const old = JSON.stringify(stored(other));
  changeTaskSettings(one, { kind: 'enabled', enabled: true }, 'unavailable');
  storeSetting(other.db, KEY, old);
  // Closing makes `databaseOf` open the database anew, as after a restore. The old copy must then
  // give way to version 2, which the change made.
  closeDatabase(other.doctor);
  expect(readTaskSettings({ doctor: other.doctor, db: databaseOf(other.doctor) }).version).toBe(2);
});
