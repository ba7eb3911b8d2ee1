/*
 * Checks how many alerts the backup feature reports for each state of the backups, with and
 * without the right to open the settings. Both hooks it depends on are mocked, so useCount runs as
 * a plain function without rendering.
 */
import { expect, test, vi } from 'vitest';
import { valuesOf } from '#shared/extension-point.ts';
import { useAnswer } from '../data/operations.ts';
import { alerts } from '../settings/extension-points.ts';
import { usePermission } from '../shell/context.ts';
import { backup } from './feature.ts';

// Vitest hoists these mocks above the imports, so the feature already receives them when it loads.
vi.mock('../data/operations.ts', () => ({ useAnswer: vi.fn() }));
vi.mock('../shell/context.ts', () => ({
  useInstallation: () => ({ doctor: '1', doctors: [{ codePrestataire: '1' }] }),
  usePermission: vi.fn(),
}));

/**
 * The alert is picked by its order, 20. Changing that number in the feature leaves this undefined.
 */
const alert = valuesOf(alerts, backup.extensions!).find(({ order }) => order === 20)!;
const well = {
  lacksDrive: false,
  isFailing: false,
  isDiskSilent: false,
  isPhraseUnseen: false,
  hasRemoteService: false,
};

test.each([
  // For whoever may open the settings, and for the others.
  { what: 'all is well', answer: {}, counts: [0, 0] },
  { what: 'all is well beside a remote service', answer: { hasRemoteService: true }, counts: [0, 0] },
  { what: 'there is no drive', answer: { lacksDrive: true }, counts: [1, 1] },
  { what: 'a backup has failed', answer: { isFailing: true }, counts: [1, 1] },
  { what: 'a disk is silent', answer: { isDiskSilent: true }, counts: [1, 1] },
  { what: 'nobody has noted the phrase', answer: { isPhraseUnseen: true }, counts: [1, 0] },
  { what: 'the answer fails', answer: null, counts: [1, 1] },
])('the alerts that are counted when $what', ({ answer, counts }) => {
  // Each case overrides one flag of the healthy answer, and null stands for a failed query without
  // data.
  const given = answer ? { data: { ...well, ...answer } } : { error: new Error('x') };
  vi.mocked(useAnswer).mockReturnValue(given as never);
  // The order matches the counts: first with the right, then without, so an unseen phrase gives
  // [1, 0].
  const counted = [true, false].map((mayOpenSettings) => {
    vi.mocked(usePermission).mockReturnValue(mayOpenSettings);
    return alert.useCount();
  });
  expect(counted).toEqual(counts);
});
