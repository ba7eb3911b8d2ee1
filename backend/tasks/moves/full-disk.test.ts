import { existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { addDoctor, testPractice } from '../../app/testing.ts';
import { getDbPath } from '../../core/data/installation.ts';
import { closeDatabase } from '../../db/doctor-databases.ts';
import { pdfFromTextPages, storeDocument, storedFilePath } from '../../files/files.ts';

const disk = vi.hoisted(() => ({ isFull: false }));
vi.mock('node:fs', async (original) => {
  const fs = await original<typeof import('node:fs')>();
  const createWriteStream: typeof fs.createWriteStream = (path, options) =>
    disk.isFull ? fs.createWriteStream('/dev/full') : fs.createWriteStream(path, options);
  return { ...fs, createWriteStream };
});

test.runIf(existsSync('/dev/full'))(
  'a move or split that can’t be stored says why, and leaves the task as it was',
  async () => {
    const here = testPractice();
    const there = addDoctor();
    const bytes = await pdfFromTextPages([['un'], ['deux']]);
    const fileId = await storeDocument(here, { source: 'scan', parts: [{ name: 'courrier.pdf', bytes }] });
    const { uuid } = (await here.ask('create-task', { source: 'scan', fileId })).task;
    const before = await here.ask('get-task', { uuid });
    const expectRefused = async (code: string) => {
      const input = { uuid, toDoctor: there.doctor };
      await expect(here.ask('move-task', input)).rejects.toMatchObject({ code });
      await expect(here.ask('split-scan', { ...input, pages: [1] })).rejects.toMatchObject({ code });
      expect(await here.ask('get-task', { uuid })).toEqual(before);
    };

    disk.isFull = true;
    await expectRefused('disk_full');
    disk.isFull = false;
    expect((await there.ask('list-open-tasks')).tasks).toEqual([]);

    const file = here.db.get<{ uuid: Buffer; type: string }>`SELECT uuid, type FROM files`!;
    rmSync(storedFilePath(here.doctor, file)!);
    await expectRefused('Stored file is not available');

    closeDatabase(there.doctor);
    rmSync(join(getDbPath(there.doctor), 'db.db'));
    await expectRefused('database_missing');
  },
);
