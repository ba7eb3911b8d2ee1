/** Where a doctor finds his number and his certificate. Without an address, the screens only name the portal. */
export const esantePortal = (): string | null => process.env.VUZO_ESANTE_PORTAL ?? null;

/** The directory search of the eHealth portal. Without an address nobody asks. */
const service = () => process.env.VUZO_ESANTE_DIRECTORY;

/** The number under which the eHealth platform knows a person; nothing when it can't be told. */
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
