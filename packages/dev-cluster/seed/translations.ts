import type { Cluster } from '../cluster'
import { translationGuid, type Translation } from '../resources/translations'
import { DAY } from '../store'

const LANGUAGES = ['en', 'nl', 'de']

/** key | English | Dutch | German; an empty text is one that nobody wrote yet. */
const TEXTS = `
order.title | Your order | Je bestelling | Ihre Bestellung
order.total | Total | Totaal | Summe
order.track | Track the parcel | Volg het pakket | Paket verfolgen
order.number | Order {{ value:number }} | Bestelling {{ value:number }} | Bestellung {{ value:number }}
order.lines | {{ number:count }} articles | {{ number:count }} artikelen | {{ number:count }} Artikel
order.thanks | Thank you, {{ value:name }}! | Bedankt, {{ value:name }}! | Danke, {{ value:name }}!
order.empty | You have not ordered anything yet. | Je hebt nog niets besteld. |
order.cancel | Cancel the order | Bestelling annuleren | Bestellung stornieren
order.again | Order again | Opnieuw bestellen | Erneut bestellen
order.paid | Paid on {{ value:date }} | Betaald op {{ value:date }} |
order.shipped | On its way | Onderweg | Unterwegs
order.delivered | Delivered | Bezorgd | Zugestellt
order.cutoff | Ordered before 16:00, packed today | Voor 16:00 besteld, vandaag ingepakt |
portal.title | Halden & Moss | Halden & Moss | Halden & Moss
portal.welcome | Welcome back | Welkom terug | Willkommen zurück
portal.orders.title | Your orders | Je bestellingen | Ihre Bestellungen
portal.orders.find | Find an order | Zoek een bestelling | Bestellung suchen
portal.profile.title | Your details | Je gegevens | Ihre Daten
portal.profile.saved | Saved | Opgeslagen | Gespeichert
portal.news | News from the workshop | Nieuws uit de werkplaats |
portal.signin | Sign in | Inloggen | Anmelden
portal.signout | Sign out | Uitloggen | Abmelden
portal.help | Ask us | Vraag het ons | Fragen Sie uns
portal.language | Language | Taal | Sprache
club.join.title | Join the garden club | Word lid van de tuinclub | Dem Gartenclub beitreten
club.join.button | Become a member | Lid worden | Mitglied werden
club.points | You have {{ number:points }} points | Je hebt {{ number:points }} punten |
club.terms | What members agree to | Waar leden mee instemmen |
club.leave | Leave the club | Club verlaten | Club verlassen
cart.title | Your cart | Je winkelwagen | Ihr Warenkorb
cart.empty | Nothing in it yet | Nog niets erin | Noch leer
cart.add | Add to cart | In winkelwagen | In den Warenkorb
cart.remove | Take out | Verwijderen | Entfernen
cart.quantity | Quantity | Aantal | Menge
cart.discount | Discount | Korting | Rabatt
cart.vat | Including VAT | Inclusief btw | Inklusive MwSt.
cart.checkout | To the checkout | Naar de kassa | Zur Kasse
checkout.address | Delivery address | Bezorgadres | Lieferadresse
checkout.invoice | Invoice address | Factuuradres | Rechnungsadresse
checkout.same | Same as the delivery address | Zelfde als bezorgadres |
checkout.payment | Payment | Betaling | Zahlung
checkout.bank | Bank transfer | Overschrijving | Überweisung
checkout.card | Card | Kaart | Karte
checkout.place | Place the order | Bestelling plaatsen | Bestellung aufgeben
checkout.failed | The payment did not go through. | De betaling is niet gelukt. |
address.name | Name | Naam | Name
address.street | Street and number | Straat en huisnummer | Straße und Hausnummer
address.postcode | Postcode | Postcode | Postleitzahl
address.city | City | Plaats | Ort
address.country | Country | Land | Land
address.phone | Phone | Telefoon | Telefon
address.email | E-mail | E-mail | E-Mail
address.missing | Please fill in {{ value:field }}. | Vul {{ value:field }} in. |
product.price | Price | Prijs | Preis
product.stock | In stock | Op voorraad | Auf Lager
product.gone | Sold out | Uitverkocht | Ausverkauft
product.soon | Back in {{ number:days }} days | Over {{ number:days }} dagen terug |
product.weight | Weight | Gewicht | Gewicht
product.material | Material | Materiaal | Material
product.care | How to care for it | Onderhoud | Pflege
product.spade | Spade | Spade | Spaten
product.fork | Fork | Spitvork | Grabegabel
product.rake | Rake | Hark | Rechen
product.hoe | Hoe | Schoffel | Hacke
product.shears | Shears | Heggenschaar | Heckenschere
return.title | Send something back | Iets terugsturen | Etwas zurücksenden
return.reason | What is wrong with it? | Wat is er mis mee? | Was stimmt nicht?
return.label | Print the label | Label afdrukken | Etikett drucken
return.received | We have your parcel | We hebben je pakket |
invoice.title | Invoice | Factuur | Rechnung
invoice.due | Please pay before {{ value:date }} | Betaal voor {{ value:date }} |
invoice.download | Download | Downloaden | Herunterladen
mail.greeting | Dear {{ value:name }}, | Beste {{ value:name }}, | Guten Tag {{ value:name }},
mail.closing | The people of Halden & Moss | De mensen van Halden & Moss | Ihr Team von Halden & Moss
mail.unsubscribe | No more mails | Geen mails meer | Abbestellen
error.not_found | There is no such page. | Deze pagina bestaat niet. | Diese Seite gibt es nicht.
error.offline | You are offline. | Je bent offline. | Sie sind offline.
error.again | Please try again. | Probeer het opnieuw. |
season.spring | Spring offers | Voorjaarsaanbiedingen |
season.autumn | Autumn offers | |
`

export function seedTranslations({ store }: Cluster): void {
  const records = store.collection<Translation>('language')
  const created = store.ago(250 * DAY)
  for (const line of TEXTS.trim().split('\n')) {
    const [key = '', ...texts] = line.split('|').map((cell) => cell.trim())
    for (const [i, value] of texts.entries()) {
      const text = { key, language: LANGUAGES[i]!, value }
      if (value) records.seed(text, { guid: translationGuid(text), created })
    }
  }
}
