type Attributes = Record<string, string | number | null | undefined>;

export function setAttributes(element: Element, attributes: Attributes): void {
  for (const [name, value] of Object.entries(attributes)) {
    if (value == null) element.removeAttribute(name);
    else element.setAttribute(name, `${value}`);
  }
}

export function createSvg<Name extends keyof SVGElementTagNameMap>(
  name: Name,
  attributes: Attributes = {},
  children: Element[] = [],
): SVGElementTagNameMap[Name] {
  const element = document.createElementNS('http://www.w3.org/2000/svg', name);
  setAttributes(element, attributes);
  element.append(...children);
  return element;
}

export const show = (element: SVGElement, isShown: boolean): void => {
  element.style.display = isShown ? '' : 'none';
};

export const urlOf = (element: Element) => `url(#${element.id})`;

/** An element of `width` by `height`, and `pad` more on every side. */
export const padded = (pad: number, width: number, height: number) => ({
  x: -pad,
  y: -pad,
  width: width + 2 * pad,
  height: height + 2 * pad,
});

let lastNumber = 0;
/** For the ids of what belongs together; no two on a page are the same. */
export const nextNumber = () => ++lastNumber;

/** Its channels, if it is written in hexadecimal digits, three or six. */
export function parseHexColor(color: string): [red: number, green: number, blue: number] | undefined {
  const [, digits] = /^#?([\da-f]{3}|[\da-f]{6})$/i.exec(color) ?? [];
  if (!digits) return;
  const size = digits.length / 3;
  const channel = (index: number) =>
    Number.parseInt(digits.slice(index * size, (index + 1) * size).repeat(3 - size), 16);
  return [channel(0), channel(1), channel(2)];
}

export const writeHexColor = (channels: number[]) =>
  `#${channels.map((channel) => channel.toString(16).padStart(2, '0')).join('')}`;

export function toSvgColor(color: string): string {
  const channels = parseHexColor(color);
  return channels ? `rgb(${channels.join(',')})` : color;
}

/** The shaded side of a groove or a ridge. */
export function darkenColor(color: string): string {
  const channels = parseHexColor(color);
  if (!channels) return `color-mix(in srgb, ${color} 67%, #000)`;
  if (channels.every((channel) => channel === 0)) return '#4c4c4c';
  return writeHexColor(channels.map((channel) => Math.round((channel * 2) / 3)));
}
