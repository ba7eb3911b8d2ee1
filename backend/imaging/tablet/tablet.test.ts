import { expect, test, vi } from 'vitest';
import { tablet } from '#stand-ins/tablet.ts';
import { testStandIn } from '#stand-ins/testing.ts';
import { testPractice } from '../../app/testing.ts';

const old = { ID: 'old', VissibleName: 'Ancien', ModifiedClient: '2026-01-01T10:00:00Z', pdf: '%PDF-1' };
const newest = { ID: 'new', VissibleName: 'Visite', ModifiedClient: '2026-12-24T10:00:00Z', pdf: null };
/**
 * Has neither a title nor a readable time, and its content doesn't begin with "%PDF".
 */
const damaged = { ID: 'damaged', ModifiedClient: 'never', pdf: 'no pdf' };

test('gives the newest note of all folders, or says what is wrong', async () => {
  const { ask } = testPractice();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  vi.spyOn(console, 'error').mockImplementation(() => {});
  // The newest note lies two folders deep, so the search must go on into folders within folders.
  const shelf = { ID: 'shelf', inside: [damaged, { ID: 'inner', inside: [newest] }, old] };
  const standIn = await testStandIn('VUZO_TABLET', tablet([damaged, shelf]));
  const document = await ask('find-newest-tablet-document');
  expect(document).toMatchObject({ id: 'new', title: 'Visite' });
  // The answer holds local time and the tablet's entry UTC, so moments are compared, not texts.
  expect(new Date(document.modifiedAt!).getTime()).toBe(Date.parse(newest.ModifiedClient));
  // The tablet has no PDF of it, but a placeholder.
  expect((await ask('read-tablet-document', document)).constructor.name).toBe('FileAnswer');

  const refusal = (message: string) => ({
    code: 'tablet',
    detail: { message: expect.stringContaining(message) },
  });
  await expect(ask('read-tablet-document', { id: 'damaged', title: 'X' })).rejects.toMatchObject(
    refusal('"X" is not a valid PDF'),
  );
  standIn.next('refuse', 'GET /download');
  await expect(ask('read-tablet-document', document)).rejects.toMatchObject(refusal('as PDF: 503.'));
  standIn.next('cut');
  await expect(ask('find-newest-tablet-document')).rejects.toMatchObject(refusal('does not answer'));

  await testStandIn('VUZO_TABLET', tablet([]));
  await expect(ask('find-newest-tablet-document')).rejects.toMatchObject(refusal('No documents found'));
  // A single document is chosen without comparing times, so even an unreadable one is found.
  await testStandIn('VUZO_TABLET', tablet([damaged]));
  expect(await ask('find-newest-tablet-document')).toMatchObject({
    title: 'reMarkable document',
    modifiedAt: null,
  });
});
