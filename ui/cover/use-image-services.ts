import { useCallback, useEffect, useState } from 'react';
import { latest } from '../state/latest';
import { BACKGROUND, invoke, on } from '../state/request';
import { type ImageService, imageServicesOf, keyOf } from './cover-services';

/** The assistants that can draw; the list follows what is connected while it is shown. */
export function useImageServices() {
  const [services, setServices] = useState<readonly ImageService[]>([]);
  const [chosenKey, choose] = useState<string | null>(null);
  const [loading, setLoading] = useState(true);
  const [failed, setFailed] = useState(false);

  useEffect(() => {
    const ask = latest();
    const load = async () => {
      const isCurrent = ask();
      const request = invoke('local-agent:providers', { includeImageOnly: true }, BACKGROUND);
      const answer = await request.catch(() => null);
      if (!isCurrent()) return;
      if (answer) setServices(imageServicesOf(answer.providers));
      setFailed(!answer);
      setLoading(false);
    };
    const stop = on('agent:providers-changed', () => void load());
    void load();
    invoke('local-agent:cloud-sync', undefined, BACKGROUND).catch(() => {});
    return () => {
      ask();
      stop();
    };
  }, []);

  const service = services.find((each) => keyOf(each) === chosenKey) ?? services[0];
  return { services, service, choose: useCallback(choose, []), loading, failed };
}
