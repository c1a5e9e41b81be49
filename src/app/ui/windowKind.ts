/** Whether this page is the control panel. Only the page's own part of the address tells, not where it lies. */
export const isControlPanel = (address: Pick<Location, 'pathname' | 'search'> = location): boolean =>
  address.search.includes('panel=true') || fileName(address.pathname).includes('control');

const fileName = (path: string) => path.slice(path.lastIndexOf('/') + 1);
