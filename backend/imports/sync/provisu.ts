import { isIP, type Socket } from 'node:net';
import type { Connection as SqlServerConnection } from 'tedious';
import type { ExternalSystemSettings } from '#shared/external-systems.ts';
import { emptyPerson, type ListPerson } from '#shared/imports/lists/person.ts';
import { isPlaceholder } from '#shared/patients/matricule.ts';
import { refuse } from '../../core/refusal.ts';
import { filled, numberOf } from '../lists/values.ts';
import { connectGuarded } from './guarded-socket.ts';

const CONNECT_MS = 10_000;
const READ_MS = 60_000;

/** A row of the query, by its columns. */
type ProvisuRow = Readonly<Record<(typeof columns)[number][0], string>>;
const columns = [
  ['id', 'p.PHYSNUM'],
  ['first_name', 'p.PRENOM'],
  ['last_name', 'p.NOM'],
  ['niss', 'p.NISS'],
  ['social_security_number', 'p.ARCHIVE'],
  ['address', "a.NUMRUE + ' ' + a.RUE"],
  ['phone', 'a.TEL1'],
  ['country', 'a.PAYS'],
  ['city', 'a.LOCALITE'],
  ['postal_code', 'a.NUMLOCAL'],
  ['sex', 'p.SEXE'],
  ['email', 'a.MAIL'],
] as const;

const newest = (condition = ''): string => `SELECT TOP 100 ${columns
  .map(([name, source]) => `${source} AS ${name}`)
  .join(', ')}
FROM ProvisuSync1.dbo.VIEW_PROV_PHYSIQUE p
LEFT JOIN ProvisuSync1.dbo.VIEW_PROV_PHYSADR pa ON p.PHYSNUM = pa.PHYSNUM
LEFT JOIN ProvisuSync1.dbo.VIEW_PROV_ADRESSE a ON pa.ADRNUM = a.ADRNUM
${condition} ORDER BY p.PHYSNUM DESC`;

/** The persons who were added last. Some programs number theirs from 100,000,000 on, beside the practice's own. */
export async function readProvisuPersons(settings: ExternalSystemSettings): Promise<ListPerson[]> {
  const connection = await connect(settings);
  try {
    const own = await query(connection, newest('WHERE p.PHYSNUM < 100000000'));
    return [...own, ...(await query(connection, newest()))].flatMap((row) => personOf(row) ?? []);
  } finally {
    connection.close();
  }
}

/**
 * The password only travels encrypted, and to a server whose certificate is valid, unless the settings say otherwise. Most
 * servers of a practice have signed their certificates themselves.
 */
async function connect(settings: ExternalSystemSettings): Promise<SqlServerConnection> {
  const { host, database, user, password, anyCertificate, unencrypted } = settings;
  if (!host || !database) return refuse('sync_not_set_up');
  const attempts = [
    ...(anyCertificate === 'yes' ? [{ encrypt: true, trustServerCertificate: true }] : []),
    { encrypt: true, trustServerCertificate: false },
    ...(unencrypted === 'yes' ? [{ encrypt: false, trustServerCertificate: false }] : []),
  ];
  const { Connection } = (await import('tedious')).default;
  // "server,1433" and "server\INSTANCE", as the other program's settings have them.
  const [, server = host, instanceName, port] =
    /^([^\\,:]+)(?:\\([^,:]+))?(?:[,:]\s*(\d+))?$/.exec(host.trim()) ?? [];
  let reason = '';
  for (const attempt of attempts) {
    const connection = new Connection({
      server,
      authentication: { type: 'default', options: { userName: user ?? '', password: password ?? '' } },
      options: {
        ...attempt,
        // Its type leaves out the address that the function gets.
        ...(attempt.encrypt && { connector: connectGuarded as unknown as () => Promise<Socket> }),
        // Encryption wants a name where there is only an address.
        ...(isIP(server) && { serverName: 'sql-server' }),
        ...(port ? { port: Number(port) } : instanceName ? { instanceName } : {}),
        database,
        connectTimeout: CONNECT_MS,
        requestTimeout: READ_MS,
        appName: 'Vuzo',
      },
    });
    // What is lost later fails the query.
    connection.on('error', () => {});
    try {
      await new Promise<void>((resolve, reject) => {
        connection.connect((error) => (error ? reject(error) : resolve()));
      });
      return connection;
    } catch (error) {
      reason = (error as Error).message;
      console.warn('[imports] connecting to the SQL Server failed:', attempt, reason);
      connection.close();
    }
  }
  return refuse('sync_no_connection', { reason });
}

async function query(connection: SqlServerConnection, text: string): Promise<ProvisuRow[]> {
  const { Request } = (await import('tedious')).default;
  return new Promise((resolve, reject) => {
    const rows: ProvisuRow[] = [];
    const fail = (error: Error) => reject(error);
    const request = new Request(text, (error) => {
      connection.off('end', lost);
      if (error) fail(error);
      else resolve(rows);
    });
    // A connection that is cut between two rows doesn't always end the request.
    const lost = () => fail(new Error('the connection was lost'));
    connection.on('end', lost);
    request.on('row', (cells: { value: unknown; metadata: { colName: string } }[]) =>
      rows.push(
        Object.fromEntries(
          cells.map(({ value, metadata }) => [metadata.colName, textOf(value)]),
        ) as ProvisuRow,
      ),
    );
    connection.execSqlBatch(request);
  });
}

/** The texts are those of Windows, whatever the server says. */
function textOf(value: unknown): string {
  const text = String(value ?? '').trim();
  const bytes = Buffer.from(text, 'latin1');
  return bytes.toString('latin1') === text ? new TextDecoder('windows-1252').decode(bytes) : text;
}

function personOf(row: ProvisuRow): ListPerson | null {
  const national = numberOf(row.social_security_number);
  // A Belgian number has eleven digits, too: it isn't a shortened one of ours.
  const other = row.niss.replace(/\D/g, '');
  const matricule = national || (isPlaceholder(other) ? '' : other);
  if (!matricule) return null;
  const [, houseNumber = '', address = row.address] = /^(\d+\s?[a-z]?)\s+(.+)$/i.exec(row.address) ?? [];
  return {
    ...emptyPerson,
    matricule,
    insurance: national ? 'CNS' : '',
    title: titles[row.sex.toUpperCase()] ?? '',
    name: row.first_name,
    surname: row.last_name,
    address,
    houseNumber,
    phones: filled(row.phone),
    emails: filled(row.email),
    country: row.country,
    city: row.city,
    postalCode: row.postal_code,
  };
}

const titles: Readonly<Record<string, string>> = { M: 'Monsieur', F: 'Madame', 1: 'Monsieur', 2: 'Madame' };
