import { z } from 'zod';
import { parseJson } from '#shared/json.ts';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import { announce, type ChangeKind } from '../core/events.ts';
import { installedFeatures } from '../core/feature.ts';

/** The kinds that belong to no feature. "installation" is missing on purpose: no other computer changes ours. */
const coreKinds: ChangeKind[] = ['settings', 'databases', 'work', 'outbox'];

const frame = z.object({
  event: z.string(),
  payload: z.record(z.string(), z.unknown()).optional().catch(undefined),
});

/** Announces a change that came over the hub. Anybody with the token can send frames, so others are dropped. */
export function announceHubFrame(text: string, doctor: DoctorCode): void {
  const { event, payload } = frame.safeParse(parseJson(text)).data ?? {};
  const known = [...coreKinds, ...installedFeatures().flatMap(({ changes = [] }) => changes)];
  const kind = known.find((each) => each === event);
  if (kind) announce(kind, doctor, payload as never);
}
