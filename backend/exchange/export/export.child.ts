/*
 * Serves previews and exports to another process, on the data folder that the environment names.
 */
import { setUserDataFolder } from '../../core/data/installation.ts';
import { serveProcess } from '../../core/processes/process.ts';
import { exportPackage, previewExport } from './export-package.ts';

// Set before serving starts, so that no task runs without a data folder.
setUserDataFolder(process.env.VUZO_DATA_FOLDER!);
export const exportTasks = serveProcess({ previewExport, exportPackage });
