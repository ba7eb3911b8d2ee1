/** The portal where a doctor finds his id and certificate. Without an address, the screens name it without a link. */
export const esantePortal = (): string | null => process.env.VUZO_ESANTE_PORTAL ?? null;

/** The directory search of the eHealth portal. Without an address, no lookup is made. */
const service = () => process.env.VUZO_ESANTE_DIRECTORY;

/** Returns a person's id on the eHealth platform, or null if it can't be determined. */
export async function lookupEsanteDirectoryId(person: string): Promise<string | null> {
  if (!service()) return null;
  const query = {
    component: 'annuaire',
    action: 'search',
    type: 'personne_nom',
    q: person,
    limit: '10',
    timestamp: String(Date.now()),
  };
  const address = new URL(service()!);
  for (const [name, value] of Object.entries(query)) address.searchParams.set(name, value);
  try {
    const response = await fetch(address, { signal: AbortSignal.timeout(10_000) });
    // A line for each person found: "12345|WEBER Anna|…".
    return /^\s*(\d+)\|/m.exec(await response.text())?.[1] ?? null;
  } catch (error) {
    console.warn('[doctors] the eHealth directory did not answer:', (error as Error).message);
    return null;
  }
}
