/*
 * Keeps the voice agent's name in localStorage, where a blank one is replaced by the default, and
 * gives React components a copy that follows their own changes.
 */
import { useState } from 'react';

const DEFAULT_NAME = 'Vorlen';

/** By which people address the voice agent. */
export const getAgentName = (): string => localStorage.getItem('agentName') || DEFAULT_NAME;

export const setAgentName = (name: string): void =>
  localStorage.setItem('agentName', name.trim() || DEFAULT_NAME);

export function useAgentName() {
  const [agentName, show] = useState(getAgentName);
  return {
    agentName,
    setAgentName(name: string) {
      setAgentName(name);
      show(getAgentName());
    },
  };
}
