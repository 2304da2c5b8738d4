/** For tests: a site's own server, which pushes to those who have subscribed there. */
import { Agent } from 'node:https';
import * as webPush from 'web-push';
import type { Service } from '../service.ts';

export type Keys = webPush.VapidKeys;
export const newKeys = webPush.generateVAPIDKeys;

/** Connects any host name to the service's port, since only the browser can resolve the service's name. */
export function agentFor({ host: { port, ca } }: Service): Agent {
  const agent = new Agent({ ca });
  const connect = agent.createConnection.bind(agent);
  agent.createConnection = (options, callback) => connect({ ...options, host: '127.0.0.1', port }, callback);
  return agent;
}

/** Sends a push message and returns the push service's status code. */
export const sendPush = (
  service: Service,
  to: webPush.PushSubscription,
  message: string | object,
  { keys, ttl = 60, topic = '' }: { keys: Keys; ttl?: number; topic?: string },
): Promise<number> =>
  webPush
    .sendNotification(to, typeof message === 'string' ? message : JSON.stringify(message), {
      TTL: ttl,
      agent: agentFor(service),
      vapidDetails: { subject: 'mailto:a@news.test', ...keys },
      ...(topic && { topic }),
    })
    .then(
      ({ statusCode }) => statusCode,
      (error: webPush.WebPushError) => {
        if (!error.statusCode) throw error;
        return error.statusCode;
      },
    );
