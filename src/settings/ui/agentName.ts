const DEFAULT_NAME = 'Vorlen';

/** By which people address the voice agent. */
export const setAgentName = (name: string): void =>
  localStorage.setItem('agentName', name.trim() || DEFAULT_NAME);
