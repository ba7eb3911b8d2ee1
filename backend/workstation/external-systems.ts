/*
 * Stores which external system is chosen and the connection settings of each system under its
 * name. Reading hands out the settings with a mere sign that a password exists; writing seals a
 * new password before it is stored.
 */
import { z } from 'zod';
import type { ExternalSystem, ExternalSystemSettings } from '#shared/external-systems.ts';
import { defineSetting } from '../core/installation.ts';
import { hasSecret, seal } from '../core/sealed.ts';

const settings = z.record(z.string(), z.string());
const [getStored, setStored] = defineSetting(
  'externalSystems',
  z.object({ name: z.string().nullable(), settings: z.record(z.string(), settings) }),
  { name: null, settings: {} },
);

/** Returns the chosen system and its connection settings, without the password. */
export function describeExternalSystem() {
  const name = getStored().name as ExternalSystem | null;
  const { password, ...settings } = (name && getStored().settings[name]) || {};
  return { name, settings: settings as ExternalSystemSettings, hasPassword: hasSecret(password) };
}

/** Without a new password, the stored one stays. */
export function setExternalSystem(name: ExternalSystem | null, given: ExternalSystemSettings): void {
  const stored = getStored().settings;
  // Choosing no system keeps all settings, so a later choice finds them again.
  if (!name) return void setStored({ name, settings: stored });
  const { password, ...others } = given;
  const sealed = password ? seal(password) : stored[name]?.password;
  // The other settings are replaced, not merged: a field absent from `given` is dropped, while the
  // password carries over.
  const next = { ...others, ...(sealed && { password: sealed }) } as Record<string, string>;
  setStored({ name, settings: { ...stored, [name]: next } });
}
