/** As many as one call may carry. */
const MOST = 50_000;

/**
 * Sends a long wave in parts, one after the other. `keys` gets one key for each part: after a failure, pass it again, and
 * what has arrived isn't sent twice.
 */
export async function sendInParts<Invite>(
  invites: readonly Invite[],
  keys: string[],
  send: (part: Invite[], requestKey: string) => Promise<unknown>,
): Promise<void> {
  for (let part = 0; part * MOST < invites.length; part++) {
    keys[part] ??= crypto.randomUUID();
    await send(invites.slice(part * MOST, (part + 1) * MOST), keys[part]!);
  }
}
