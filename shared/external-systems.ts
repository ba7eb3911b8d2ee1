/** The other practice programs whose data can be taken over, and what must be known to reach each. */
export const externalSystems = {
  gecamed: { name: 'Gecamed', fields: ['host', 'port', 'database', 'user', 'password'] },
  gestomed: { name: 'Gestomed', fields: ['folder'] },
  praxis: { name: 'Praxis', fields: ['folder'] },
  provisu: { name: 'Provisu', fields: ['host', 'database', 'user', 'password'] },
} as const;

export type ExternalSystem = keyof typeof externalSystems;
export type ExternalSystemField = (typeof externalSystems)[ExternalSystem]['fields'][number];
export type ExternalSystemSettings = Partial<Record<ExternalSystemField, string>>;
