/** A hidden page hears it before it is given up; whoever has something under way there prevents it. */
export const PAGE_REST = 'page-rest';
