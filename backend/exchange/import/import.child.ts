/*
 * Runs the package work of an import in a child process.
 */
import { setUserDataFolder } from '../../core/data/installation.ts';
import { serveProcess } from '../../core/processes/process.ts';
import { applyImport, openPackage, previewImport, writeToColleague } from './import-package.ts';

// Memory isn't shared with the parent, so the folder comes by environment, before any task is
// served.
setUserDataFolder(process.env.VUZO_DATA_FOLDER!);
export const importTasks = serveProcess({ openPackage, previewImport, applyImport, writeToColleague });
