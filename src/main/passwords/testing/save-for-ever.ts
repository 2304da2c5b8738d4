/** For a test: saves into the vault at the given path until it is killed, and says so after each time. */
import { writeSync } from 'node:fs';
import { PasswordVault } from '../vault.ts';
import { toySecrets } from './toy-secrets.ts';

const [, , file = ''] = process.argv;
const vault = new PasswordVault(file, toySecrets);
const id = vault.list()[0]?.id;
for (let count = 1; ; count++) {
  vault.save({ id, origin: 'https://site.example', username: `${process.pid} ${count}`, password: 'secret' });
  writeSync(1, `${count}\n`);
}
