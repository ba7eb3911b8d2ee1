import { z } from 'zod';
import type { ExternalSystem, ExternalSystemSettings } from '#shared/external-systems.ts';
import { desktop } from '../core/desktop.ts';
import { defineSetting } from '../core/installation.ts';

const settings = z.record(z.string(), z.string());
const [getStored, setStored] = defineSetting(
  'externalSystems',
  z.object({ name: z.string().nullable(), settings: z.record(z.string(), settings) }),
  { name: null, settings: {} },
);

/** The other practice software that is used beside this one, or was used before it. */
export const getExternalSystemName = () => getStored().name as ExternalSystem | null;

/** Returns the connection settings that an import uses. */
export function getExternalSystemSettings(name: ExternalSystem): ExternalSystemSettings {
  const { password, ...others } = getStored().settings[name] ?? {};
  return password ? { ...others, password: desktop().secure.decrypt(password) } : others;
}

/** Without a new password, the stored one stays. */
export function setExternalSystem(name: ExternalSystem | null, given: ExternalSystemSettings): void {
  const stored = getStored().settings;
  if (!name) return void setStored({ name, settings: stored });
  const { password, ...others } = given;
  const sealed = password ? desktop().secure.encrypt(password) : stored[name]?.password;
  const next = { ...others, ...(sealed && { password: sealed }) } as Record<string, string>;
  setStored({ name, settings: { ...stored, [name]: next } });
}
