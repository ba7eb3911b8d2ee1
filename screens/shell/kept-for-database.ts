import { stopKeeping } from '../data/kept-observable.ts';

/* What a window keeps of an account names records by their ids, which mean others in another database. */

const placeOf = (doctor: string) => `database ${doctor}`;
let isReloading = false;

/** Whether the window keeps something of an account that was open in another database. */
export function isKeptForAnother(doctor: string, database: string): boolean {
  return isReloading || (sessionStorage.getItem(placeOf(doctor)) ?? database) !== database;
}

/**
 * After a change of server, what was kept waits until the account is open in its own database again. The window loads
 * anew, since its pages still hold it.
 */
export function keepForDatabase(doctor: string, database: string): void {
  const place = placeOf(doctor);
  const former = sessionStorage.getItem(place);
  sessionStorage.setItem(place, database);
  if (!former || former === database) return;
  isReloading = true;
  stopKeeping();
  const names = Object.keys(sessionStorage).filter((name) => name !== place && name.includes(doctor));
  const move = (name: string, to: string) => {
    sessionStorage.setItem(to, sessionStorage.getItem(name)!);
    sessionStorage.removeItem(name);
  };
  const ofDatabase = `${database}: `;
  for (const name of names) if (!/^\w+: /.test(name)) move(name, `${former}: ${name}`);
  for (const name of names) if (name.startsWith(ofDatabase)) move(name, name.slice(ofDatabase.length));
  location.reload();
}
