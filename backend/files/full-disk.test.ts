import { existsSync } from 'node:fs';
import { Readable } from 'node:stream';
import { expect, test, vi } from 'vitest';
import { dispatch } from '../app/dispatch.ts';
import { testPractice } from '../app/testing.ts';

const disk = vi.hoisted(() => ({ isFull: false }));
vi.mock('node:fs', async (original) => {
  const fs = await original<typeof import('node:fs')>();
  const createWriteStream: typeof fs.createWriteStream = (path, options) =>
    disk.isFull ? fs.createWriteStream('/dev/full') : fs.createWriteStream(path, options);
  return { ...fs, createWriteStream };
});

test.runIf(existsSync('/dev/full'))(
  'an upload to a full disk is refused, and the next one is stored',
  async () => {
    const { db, doctor } = testPractice();
    const upload = () => {
      const transfer = { upload: Readable.from([Buffer.from('scan')]) };
      return dispatch(
        'upload-standalone-scan',
        {},
        { window: 'test', address: null, doctor, password: null, transfer },
      );
    };
    disk.isFull = true;
    await expect(upload()).rejects.toMatchObject({ code: 'disk_full' });
    disk.isFull = false;
    await upload();
    expect(db.value`SELECT count(*) FROM files`).toBe(1);
  },
);
