/**
 * On X11, the desktop's settings daemon overrides the toolkit's settings file, and with it the empty button layout that keeps the engine's
 * own window buttons off our pages (engine-profile.ts). Only code inside the toolkit has the last word, so the toolkit loads this module.
 */
import { existsSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { inflateRawSync } from 'node:zlib';

/** The engine clears the usual variable, GTK_MODULES, before the toolkit reads it. */
export const MODULES = 'GTK3_MODULES';

/**
 * For each processor, built from this source with "gcc -shared -fPIC -Os -nostdlib" and the toolkit's libraries, without section headers, and
 * deflated. Programs that the engine starts keep their buttons, because the variable is gone by then.
 *
 *     void gtk_module_init(void) { g_unsetenv("GTK3_MODULES"); }
 *     void gtk_module_display_init(void) { g_object_set(gtk_settings_get_default(), "gtk-decoration-layout", ":", NULL); }
 */
const BUILT: Partial<Record<string, string>> = {
  x64:
    'q3f1cWNiZGSAAWYGOwYEj4HBgQETODBYMLBAZUBqWRlwAw5mVJpBgAGujw1ZXhiVdmBEpWH6mAjoE2BEpTmg2gOflqSwMRAPoNaB7WNBci/ISRxMDIwsUH9X' +
    'vtomufj6o1e4zPEFYiEs4oI4xE1wiMuAxVkZ9jJB+CoMiHAEiW+AivPCNKSXZMfn5qeU5qTGZ+ZlljCkx5fmFaeWpOaVIUulZBYX5CRWQpUAxYFKSjLz0ovj' +
    '01NL4lNS0xJLc0B685OyUpNLQLIMOZlJQIW6xnrF+XoGYB5EUtdIzwAhBsQIASCQEIE4iw3qZhhQQBJnQhLXQBJnRhL36LXVAlL/VZOBIRjwXzQFSBme9OgV' +
    'VQSKOkZ4dB736DUVB7IND/xXNQdKuod4G8f7+ruE+rgGM1iB/KibkpqcX5RYkpmfpwv0e35pCZKbopDCFQQy0Pg1UPrrv//5YPdDJWB54AYjwt1g90L5XFB+' +
    'L5TmhtISUJodZh8Tarr1gNKcaOoHCsDyGToAAA==',
  arm64:
    'q3f1cWNiZGSAAWaG7QwIHgODAwMmcGCwYGCFyoDUsjLgBjeYUWkGqOkgkg1FnhGF9oA6woMRVR8TAX0CUPUwmgOqO+BpSQoLkC6B6kOnZRhQaRYoHQjUx8ZA' +
    'PBCA0kzQcIH5ExRsHEwMjKxQfuWrbZKLrz96hc8sZpAJzKhivkAshEWtIA5xExziMmBxVgYRqPkWSKEshGSvCExDekl2fG5+SmlOanxmXmYJQ3p8aV5xaklq' +
    'XhmyVEpmcUFOYiVUCVAcqKQkMy+9OD49tSQ+JTUtsTQHpDc/KSs1uQQky5CTmQRUqGusV5yvZwDmQSR1jfQMEGJAjBAAgg8s0HTEAglrGPiBJI4SdKwIcRYk' +
    '4QlAJFDn9BPMNOCdyMAkf60BxG5w+vm3ev/Kv8wMExkY7K/9rT64gpmh4RJYfZXTT6CdE4AmTnBK4Z2omAPR5x7ibRzv6+8S6uMazGAF8r5uSmpyflFiSWZ+' +
    'ni4wWPJLS8BukGa2loCmkZ7///+DPLQASLsgpR/GqiAGlgo5RmkeebAYSH0IUI0IUvzpQMXAcefMJzCXaR6j8727fIjcwsAQhZJ7GBgy0Pg1UPrrv//5IDoC' +
    'KgHL0xrQwIXlgQaoPBeU3wuluaG0BJRmh9I7mFDzoQeU5kRTT2sAKx9IBQA=',
};

/** Whether there is a module for this computer's processor. */
export const hasModule = process.arch in BUILT;

export function placeModule(file: string): void {
  const built = BUILT[process.arch];
  if (!built) return;
  const module = inflateRawSync(Buffer.from(built, 'base64'));
  if (existsSync(file) && readFileSync(file).equals(module)) return; // the disk may be full
  writeFileSync(`${file}.new`, module);
  renameSync(`${file}.new`, file);
}
