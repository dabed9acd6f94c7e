// Every user of the computer reads the arguments of running programs, and a link among them can hold tokens. So a new
// title takes the place of them all, and the launcher of links (`scheme.ts`) hands the link over in the environment.
process.title = 'kelm-studio'
const { KELM_STUDIO_LINK: link } = process.env
delete process.env.KELM_STUDIO_LINK
if (link) process.argv.push(link)
