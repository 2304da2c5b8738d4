/** The user's accounts at the Quibnet service and the code host, and what the work costs there. */
import { z } from 'zod';
import { bool, done, num, req, text } from './define.ts';

export const QuibAuthState = z.object({
  authenticated: bool,
  userId: text.nullable(),
  name: text.nullable(),
  avatarUri: text.nullable(),
});

export const BillingUsage = z.object({
  dailySpendUsd: num,
  dailyLimitUsd: num,
  dailyResetTime: num,
  weeklySpendUsd: num,
  weeklyLimitUsd: num,
  weeklyResetTime: num,
  creditBalanceUsd: num,
  subscriptionLevel: num,
  billingState: text,
});

/** Service failures are reported in `error`, so that they never look like being signed out. */
export const BillingUsageAnswer = z.object({
  authenticated: bool,
  usage: BillingUsage.nullable(),
  error: text.nullable(),
});

export const accountRequests = {
  aiProxyStatus: req({ input: {}, output: { connected: bool, port: num } }),

  quibAuthStatus: req({ input: {}, output: QuibAuthState }),
  quibAuthLogin: req({ input: {}, output: { url: text } }),
  quibAuthLogout: req({ input: {}, output: done }),

  getBillingUsage: req({ input: {}, output: BillingUsageAnswer }),
  getBillingCheckoutUrl: req({ input: { amountUsd: z.literal([10, 25, 100]) }, output: { url: text } }),
  getBillingPortalUrl: req({ input: {}, output: { url: text } }),

  /** The user enters a code at the code host. */
  githubAuthStart: req({ input: {}, output: { user_code: text, verification_uri: text, interval: num } }),
  /** The user signs in on a page, and publishing can reuse that sign-in. */
  githubAuthStartWeb: req({ input: {}, output: { authorize_url: text } }),
  githubAuthPoll: req({
    input: {},
    output: {
      status: z.enum(['pending', 'complete', 'expired', 'error']),
      username: text.optional(),
      error: text.optional(),
    },
  }),
  githubAuthStatus: req({ input: {}, output: { connected: bool, username: text.nullable() } }),
  githubDisconnect: req({ input: {}, output: done }),
};
