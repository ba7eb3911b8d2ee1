/*
 * Passes on the version from package.json, which error reports carry.
 */
import { version } from '../../package.json' with { type: 'json' };

export { version };
