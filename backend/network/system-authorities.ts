import { getCACertificates, setDefaultCACertificates } from 'node:tls';

/**
 * A virus scanner or firewall that looks into encrypted connections signs each one anew. Its certificate stands in the
 * system's list, which Node.js doesn't use by itself.
 */
export function trustSystemAuthorities(): void {
  // For the processes that this one starts.
  process.env.NODE_USE_SYSTEM_CA = '1';
  // Most stand in both lists, and each takes time to read.
  setDefaultCACertificates([...new Set([...getCACertificates(), ...getCACertificates('system')])]);
}
