import { asObject, parseJson } from '#shared/json.ts';
import { withoutKey } from '../ai/ai.ts';
import { Refusal, refuse } from '../core/refusal.ts';
import { callService, isServiceSetUp, serviceAddress } from '../network/services.ts';

/** The token only opens a connection, which may then stay open. */
const TOKEN_SECONDS = 60;

/** Gets a token with which a window opens one connection to the speech service, so that the key stays here. */
export async function requestSpeechmaticsJwt(key: string): Promise<string> {
  const response = await callService('speechTokens', {
    path: 'v1/jwts?type=rt',
    headers: { authorization: `Bearer ${key}` },
    json: { ttl: TOKEN_SECONDS },
    ifLost: 'read',
    timeoutMs: 15_000,
  }).catch((error) => {
    const reason = error instanceof Refusal ? error.detail.reason : null;
    return refuse('speech_offline', { detail: reason ? withoutKey(String(reason), key) : null });
  });
  const { status, ok } = response;
  const text = new TextDecoder().decode(response.body);
  const { key_value, error, detail } = asObject(parseJson(text));
  if (ok && typeof key_value === 'string' && key_value) return key_value;
  const said = [error, detail].filter((each) => typeof each === 'string' && each.trim()).join(' — ');
  const reason = withoutKey(said || text.trim() || `HTTP ${status}`, key);
  if (status === 401 || status === 403) refuse('speech_key_refused', { detail: reason });
  return refuse('speech_refused', { detail: `${status} ${reason}` });
}

/** Where a window sends its sound. The token follows as a parameter. */
export const speechAddress = (chosen: string): string =>
  isServiceSetUp('speech') ? serviceAddress('speech') : chosen;
