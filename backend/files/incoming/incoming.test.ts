/*
 * Takes one small practice through the calls for incoming documents: ids by view, words and order,
 * then marking, then the row of one notice.
 */
import { expect, test } from 'vitest';
import { testPractice } from '../../app/testing.ts';

test('incoming documents are found by view, words and order', async () => {
  const { ask, db } = testPractice();
  // Notice 4 belongs to a child file and notice 5 to a file that doesn't exist, so no view may
  // list them.
  db.script(`
    INSERT INTO patients (title, name, surname, address, matricule) VALUES ('Madame', 'Élise', 'Müller', '', 1);
    INSERT INTO files (id, title, patient_id, parent_id, created_at) VALUES
      (1, 'Échographie', 1, NULL, '2026-03-01'), (2, 'Radio 100%', NULL, NULL, '2026-01-01'),
      (3, 'Bilan', NULL, NULL, '2026-02-01'), (4, 'Twin', NULL, 3, '2026-02-01');
    INSERT INTO notifications (id, file_id) VALUES (1, 1), (2, 2), (3, 3), (4, 4), (5, 99);`);
  // "%" is searched literally and finds only "Radio 100%". By title, "Échographie" sorts as if it
  // began with a plain E.
  for (const [search, ids] of [
    [{ view: 'new' }, [1, 3, 2]],
    [{ view: 'unfiled' }, [3, 2]],
    [{ view: 'new', q: 'muller ECHO' }, [1]],
    [{ view: 'new', q: '%' }, [2]],
    [{ view: 'new', sort: 'title', descending: false }, [3, 1, 2]],
  ] as const)
    expect(await ask('find-notifications', search)).toEqual(ids);

  await ask('mark-notifications', { ids: [1, 2], isRead: true });
  expect(await ask('find-notifications', { view: 'read' })).toEqual([1, 2]);
  expect(await ask('get-notification-rows', { ids: [3] })).toMatchObject([
    { child_file_id: 4, read_at: null },
  ]);
});
