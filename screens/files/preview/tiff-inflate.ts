import { inflateSync } from 'fflate';

// The TIFF decoder looks for its inflater here when it is first loaded. Outside Node.js it can't import it.
Object.assign(self, { pako: { inflateRaw: inflateSync } });
