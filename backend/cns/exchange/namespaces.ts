/** A namespace of the CNS's documents, such as `cnsNamespace('/annulation')`. The default base is a sample. */
export const cnsNamespace = (path = ''): string =>
  `${process.env.VUZO_CNS_NAMESPACE || 'http://cns.example'}/ciss/cns${path}`;

export const SCHEMA_INSTANCE = 'http://www.w3.org/2001/XMLSchema-instance';
