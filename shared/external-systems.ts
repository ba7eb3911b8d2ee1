/** The other practice programs whose data can be taken over, and what must be known to reach each. */
export const externalSystems = {
  gecamed: { name: 'Gecamed', fields: ['host', 'port', 'database', 'user', 'password'], choices: [] },
  gestomed: { name: 'Gestomed', fields: ['folder'], choices: [] },
  praxis: { name: 'Praxis', fields: ['folder'], choices: [] },
  provisu: {
    name: 'Provisu',
    fields: ['host', 'database', 'user', 'password'],
    choices: ['anyCertificate', 'unencrypted'],
  },
} as const;

export type ExternalSystem = keyof typeof externalSystems;
type Described = (typeof externalSystems)[ExternalSystem];
export type ExternalSystemField = Described['fields'][number];
/** What makes a connection less safe, so that somebody must ask for it. Their value is "yes". */
export type ExternalSystemChoice = Described['choices'][number];
export type ExternalSystemSettings = Partial<Record<ExternalSystemField | ExternalSystemChoice, string>>;

/** What counts for Gecamed where a field is left empty. */
export const gecamedDefaults = { port: '5432', database: 'geca' };

/** Those whose patients are taken over regularly, while the other program is still in use. */
export const synchronised = ['gestomed', 'praxis', 'provisu'] as const;
export type SynchronisedSystem = (typeof synchronised)[number];
export const isSynchronised = (name: ExternalSystem | null): name is SynchronisedSystem =>
  (synchronised as readonly (string | null)[]).includes(name);
