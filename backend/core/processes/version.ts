import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { resourcesFolder } from '../files/resources.ts';

/** The running version. A package names its own beside the resources. */
export const { version } = JSON.parse(readFileSync(join(resourcesFolder, '..', 'package.json'), 'utf8')) as {
  version: string;
};
