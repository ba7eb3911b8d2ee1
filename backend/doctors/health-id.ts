import { callService, isServiceSetUp, serviceAddress, textOf } from '../network/services.ts';

/** The portal where a doctor finds his id and certificate. Without an address, the screens name it without a link. */
export const esantePortal = (): string | null =>
  isServiceSetUp('esanteSite')
    ? new URL('/portal/fr/connexion-inscription-19-16.html', serviceAddress('esanteSite')).href
    : null;

/** Returns a person's id on the eHealth platform, or null if it can't be determined. */
export async function lookupEsanteDirectoryId(person: string): Promise<string | null> {
  if (!isServiceSetUp('esanteDirectory')) return null;
  const query = {
    component: 'annuaire',
    action: 'search',
    type: 'personne_nom',
    q: person,
    limit: '10',
    timestamp: String(Date.now()),
  };
  try {
    const response = await callService('esanteDirectory', { query, timeoutMs: 10_000 });
    // A line for each person found: "12345|WEBER Anna|…".
    return /^\s*(\d+)\|/m.exec(textOf(response))?.[1] ?? null;
  } catch (error) {
    console.warn('[doctors] the eHealth directory did not answer:', (error as Error).message);
    return null;
  }
}
