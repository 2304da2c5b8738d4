/*
 * Runs the check for compromised and reused passwords and keeps its latest result for the panel.
 * `start` returns a notice only for a failure; a success returns null and shows through the hook's
 * `text`, `affected` and `findingOf` instead.
 */
import { useEffect, useState } from 'react';
import type { CredentialMetadata, PasswordBreachFinding } from '../../../shared/bridge/passwords.ts';
import { asked, type Notice, problem } from './logins.ts';

type Result = { text: string; at: number; findings: Map<string, PasswordBreachFinding>; affected: string[] };

const PROBLEMS: Record<string, string> = {
  'provider-unconfigured': 'Password breach checking needs a configured privacy range provider.',
  timeout: 'The anonymous password check timed out.',
};

/** Checks for leaked passwords. Only one check runs at a time, and it ends when the panel closes. */
export function useBreachCheck() {
  const [isRunning, setRunning] = useState(false);
  const [result, setResult] = useState<Result | null>(null);
  const cancel = () => void asked(vantle.passwords.cancelBreachCheck());
  // The effect returns `cancel` as its cleanup, so it is called on unmounting, whether or not a
  // check is running.
  useEffect(() => cancel, []);

  const start = async (): Promise<Notice | null> => {
    setRunning(true);
    setResult(null);
    const answer = await asked(vantle.passwords.breachCheck());
    setRunning(false);
    // The user asked for a cancellation, so it yields null like a success. Codes that PROBLEMS
    // lacks get the general message.
    if (!answer.ok)
      return answer.error === 'cancelled'
        ? null
        : problem(PROBLEMS[answer.error] ?? 'The anonymous password check could not be completed.');
    const { compromised, safe, reused, truncated, findings } = answer;
    setResult({
      text: `${compromised} compromised · ${safe} not found · ${reused} reused${truncated ? ' · first 500 checked' : ''}`,
      at: Date.now(),
      findings: new Map(findings.map((finding) => [finding.id, finding])),
      affected: findings.map(({ id }) => id),
    });
    return null;
  };

  /** What the check found out about a login; null if the login has changed since. */
  const findingOf = ({ id, updatedAt }: CredentialMetadata): string | null => {
    // With a result from time 1000, a login updated at 1000 still has its finding, while one
    // updated at 1001 has none, because the check may have seen its earlier password.
    const finding = result && updatedAt <= result.at ? result.findings.get(id) : undefined;
    if (!finding) return null;
    if (!finding.compromised) return 'Reused password';
    return `Compromised password${finding.reused ? ' · also reused' : ''}`;
  };
  return { isRunning, text: result?.text ?? null, affected: result?.affected ?? [], start, cancel, findingOf };
}
