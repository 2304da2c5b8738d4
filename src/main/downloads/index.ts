export { downloadCommands, downloadsPart } from './downloads.ts';
