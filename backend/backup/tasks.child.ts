/*
 * Serves the slow snapshot, check, write and fetch work of backups to a calling process.
 */
import { setUserDataFolder } from '../core/data/installation.ts';
import { serveProcess } from '../core/processes/process.ts';
import { fetchDatabase } from './fetch-database.ts';
import { checkCopy, takeSnapshot, writeBackup } from './writer.ts';

// Comes before serving, so no task runs without the folder.
setUserDataFolder(process.env.VUZO_DATA_FOLDER!);
export const tasks = serveProcess({ takeSnapshot, checkCopy, writeBackup, fetchDatabase });
