/*
 * Prints a report in one go if its pictures fit into one piece, and returns the bytes. Otherwise
 * the pieces are written as files beside the first picture, joined in a process of their own, and
 * returned as a stream.
 */
import { createReadStream } from 'node:fs';
import { readFile, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { Readable } from 'node:stream';
import { desktop } from '../../core/processes/desktop.ts';
import { askProcess } from '../../core/processes/process.ts';
import { pageHeaderTemplate } from '../../printing/operations.ts';
import type { pageTasks } from './pages.child.ts';
import { inParts } from './parts.ts';
import { reportPage, type StudyReport } from './report.ts';

/**
 * Prints a study's report. One with many pictures is printed in pieces, because a page takes the browser and the back
 * end several times the memory of its pictures.
 */
export async function printReport(
  report: StudyReport,
  { mostBytes = 2 * 1024 ** 2, signal }: { mostBytes?: number; signal?: AbortSignal },
): Promise<Uint8Array | Readable> {
  // With the usual 2 MiB, pictures of 900 KiB go two to a piece, because a third would make 2700
  // of 2048 KiB.
  const pieces = inParts(report.pictures, mostBytes, ({ size }) => size);
  const header = { header: pageHeaderTemplate() };
  const print = async (index: number, options = {}) => {
    const jpegs = await Promise.all(pieces[index]!.map(({ path }) => readFile(path)));
    return desktop().hidden.pdf(reportPage(jpegs, index === 0 ? report : null), options);
  };
  if (pieces.length === 1) return print(0, header);
  const pathOf = (name: string | number) => join(dirname(report.pictures[0]!.path), `${name}.pdf`);
  for (const index of pieces.keys()) {
    signal?.throwIfAborted();
    // One after the other, so that one piece's pictures are in memory at a time. They get no
    // header, whose page numbers would start anew in each.
    await writeFile(pathOf(index), await print(index));
  }
  const joiner = askProcess<typeof pageTasks>('imaging-pages', { silenceMs: 60_000, signal });
  await joiner.joinPages([...pieces.keys()].map(pathOf), pathOf('joined'), {
    // Each paragraph begins a page.
    headers: (pages) => desktop().hidden.pdf('<p style="break-before: page">&nbsp;'.repeat(pages), header),
  });
  return createReadStream(pathOf('joined'));
}
