/** Of providers where anybody has an address: such a one tells nothing of an organisation. */
const PERSONAL_DOMAINS = new Set([
  ...['gmail.com', 'googlemail.com', 'outlook.com', 'hotmail.com', 'live.com', 'msn.com'],
  ...['yahoo.com', 'yahoo.co.uk', 'yahoo.co.jp', 'yahoo.fr', 'yahoo.de', 'ymail.com', 'aol.com'],
  ...['icloud.com', 'me.com', 'mac.com'],
  ...['proton.me', 'protonmail.com', 'tutanota.com', 'fastmail.com', 'hey.com'],
  ...['gmx.com', 'gmx.de', 'gmx.net', 'web.de', 'orange.fr', 'laposte.net', 'libero.it'],
  ...['mail.ru', 'yandex.ru', 'yandex.com', 'rambler.ru'],
  ...['qq.com', '163.com'],
]);

/** Empty when it is no address. */
export const emailDomain = (address: string): string => /@(.*)/s.exec(address)?.[1]?.toLowerCase() ?? '';

export const isPersonalEmailDomain = (domain: string): boolean => PERSONAL_DOMAINS.has(domain.toLowerCase());
